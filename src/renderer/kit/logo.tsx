import logo from "./logo.svg";

/** The studio's logo. Whoever shows it gives it its size. */
export function Logo({ className }: { className?: string }) {
  return <img src={logo} alt="" draggable={false} className={className} />;
}
