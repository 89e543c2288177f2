import type { Reply } from "../generation-server.ts";
import type { Visitors } from "./people.ts";

/** A page of the account server, for whoever tries the studio by hand. */
export function page(title: string, content: string): Reply {
  return (response) => {
    response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(`<!doctype html>
      <title>${title}</title>
      <style>
        body { margin: 48px auto; max-width: 420px; font: 15px/1.5 system-ui; color: #e8e9ec; background: #141518 }
        a { display: block; margin: 8px 0; padding: 10px 14px; border-radius: 8px; color: inherit;
            background: #26282e; text-decoration: none }
        small { display: block; color: #9a9ea8 }
      </style>
      <h1>${title}</h1>${content}`);
  };
}

/**
 * Where the studio sends whoever wants to sign in. One link signs in as each kind of account; a script that asks for
 * "as=plan" goes straight back to the studio.
 */
export function connectPage(visitors: Visitors, query: URLSearchParams): Reply {
  const kind = query.get("as");
  if (kind !== null) {
    const back = new URLSearchParams({ code: visitors.code(kind), state: query.get("state") ?? "" });
    const location = `http://127.0.0.1:${query.get("port")}/callback?${back}`;
    return (response) => void response.writeHead(302, { Location: location }).end();
  }
  const links = Object.entries(visitors.people).map(
    ([name, { email, about }]) => `<a href="?${query}&as=${name}">${email}<small>${about}</small></a>`,
  );
  return page("Sign in to the stand-in account server", links.join(""));
}

/** The account's own page, on which everything is paid with a click. */
export function accountPage(visitors: Visitors, query: URLSearchParams): Reply {
  const token = query.get("as") ?? "";
  const person = visitors.by(token);
  if (!person) return page("Your account", "<p>Sign in in the studio first.</p>");
  const [what = "buy", amount = "25"] = (query.get("to") ?? "").split(":");
  const pay = `/buy/done?as=${token}&credits=${what === "credits" ? 100 * Number(amount) : 2500}`;
  const content =
    what === "buy" || what === "credits"
      ? `<p>${person.email} has ${person.credits} credits.</p><a href="${pay}">Pay $${amount}</a>`
      : `<p>${person.email}: ${person.plan?.name ?? "no plan"}</p><a href="?as=${token}&to=portal&subscribed=1">Take ${amount}</a>`;
  return page("Your account", content);
}
