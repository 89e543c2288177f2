import type { ComponentType } from "react";

/** An icon as `lucide-react` makes them. Whoever shows it gives it its size. */
export type Icon = ComponentType<{ className?: string }>;
