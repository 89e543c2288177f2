/*
 * Holds the accounts that can be signed in to, and keeps track of who has done so. A sign-in goes
 * through `Visitors` in two steps: `code` ties a fresh code to a person, and `token` trades it for
 * a token, by which `by` finds the person on later requests. People are kept as shared objects, so
 * a change to one shows under every token of that person.
 */
import { randomBytes } from "node:crypto";

/** What a user's account is like. There is one of each kind, so that every state of the studio can be seen. */
export type Person = {
  email: string;
  credits: number;
  verified: boolean;
  plan: Plan | null;
  free: { credits: number; used: number; percent: number; resetsAt: number } | null;
  overflow: boolean;
  staff?: true;
  /** What the connect page says of it. */
  about: string;
};

type Plan = {
  id: string;
  name: string;
  live: boolean;
  status: string;
  periodEnd: number;
  ending: boolean;
  day: { percent: number; resetsAt: number };
  week: { percent: number; resetsAt: number };
  monthWorth: number;
};

const HOUR = 3600;
/**
 * In whole seconds, not milliseconds, so that multiples of `HOUR` can be added to it.
 */
const now = () => Math.floor(Date.now() / 1000);

/**
 * The changes are laid over the defaults one level deep: whoever gives `day` replaces all of it
 * and must give `resetsAt` along with `percent`, as "past-due" does.
 */
function plan(changes: Partial<Plan> = {}): Plan {
  return {
    id: "pro",
    name: "Pro",
    live: true,
    status: "active",
    periodEnd: now() + 19 * 24 * HOUR,
    ending: false,
    day: { percent: 34, resetsAt: now() + 7 * HOUR },
    week: { percent: 61, resetsAt: now() + 75 * HOUR },
    monthWorth: 1875,
    ...changes,
  };
}

/**
 * Built anew at each call, so that credits spent or plans changed in one set of people don't show
 * in another, and the reset times count from now.
 */
function people(): Record<string, Person> {
  const nobody = { credits: 0, verified: true, plan: null, free: null, overflow: false };
  return {
    credits: { ...nobody, email: "cora@example.com", credits: 12_345, about: "has credits and no plan" },
    plan: { ...nobody, email: "pia@example.com", credits: 640, plan: plan(), overflow: true, about: "has a plan" },
    free: {
      ...nobody,
      email: "finn@example.com",
      free: { credits: 100, used: 37, percent: 37, resetsAt: now() + 12 * 24 * HOUR },
      about: "draws with the free allowance",
    },
    unverified: { ...nobody, email: "uma@example.com", verified: false, about: "hasn't confirmed the e-mail" },
    "past-due": {
      ...nobody,
      email: "pavel@example.com",
      credits: 12,
      plan: plan({ live: false, status: "past_due", day: { percent: 100, resetsAt: now() + 7 * HOUR } }),
      about: "has a plan whose last payment failed",
    },
    broke: { ...nobody, email: "bo@example.com", about: "has no credits left" },
    staff: { ...nobody, email: "sam@example.com", credits: 5000, staff: true, about: "works for the maker" },
  };
}

/**
 * The plans' months are Pro's multiplied by `times`: 4 times 900 pictures is 3600 for Max. The 100
 * credits per dollar stand a second time in `accountPage`, where $25 buys 2500, so the two have to
 * change together.
 */
export const CATALOG = {
  free: { credits: 100, month: { pictures: 7, animations: 3 } },
  plans: [
    { id: "pro", name: "Pro", usd: 20, times: 1, month: { pictures: 900, animations: 400 } },
    { id: "max", name: "Max", usd: 60, times: 4, month: { pictures: 3600, animations: 1600 } },
    { id: "promax", name: "Pro Max", usd: 120, times: 8, month: { pictures: 7200, animations: 3200 } },
  ],
  credits: { minUsd: 5, maxUsd: 500, perUsd: 100, picture: 13, animation: 27 },
  payments: true,
};

/** Who has signed in, and with which codes and tokens. */
export class Visitors {
  readonly people: Record<string, Person>;
  /**
   * Codes aren't part of `known`: one that hasn't been traded in is lost when another `Visitors`
   * takes over, while tokens go on working.
   */
  readonly #codes = new Map<string, Person>();
  readonly #tokens: Map<string, Person>;

  /**
   * The default is worked out at each call, so without `known` every instance starts with its own
   * people and nobody signed in.
   */
  constructor(known = { people: people(), tokens: new Map<string, Person>() }) {
    this.people = known.people;
    this.#tokens = known.tokens;
  }

  /**
   * Hands out the objects themselves, not copies; an instance made from them shares all later
   * changes.
   */
  get known() {
    return { people: this.people, tokens: this.#tokens };
  }

  /** What the browser takes back to the studio. */
  code(kind: string): string {
    const code = randomBytes(9).toString("base64url");
    // A kind that doesn't exist is stored as undefined, and `token` then answers null, just as for
    // an unknown code.
    this.#codes.set(code, this.people[kind] as Person);
    return code;
  }

  /** A code works once. */
  token(code: unknown): { token: string; email: string } | null {
    const person = this.#codes.get(`${code}`);
    if (!person) return null;
    this.#codes.delete(`${code}`);
    return this.signIn(person);
  }

  /**
   * Each call adds a token and leaves the person's earlier ones valid, so one account can be
   * signed in on two computers.
   */
  signIn(person: Person): { token: string; email: string } {
    const token = `plm_${randomBytes(18).toString("base64url")}`;
    this.#tokens.set(token, person);
    return { token, email: person.email };
  }

  /**
   * Takes a whole authorization header as well as the bare token, which is what `accountPage`
   * passes from its address.
   */
  by(authorization: string | undefined): Person | undefined {
    return this.#tokens.get(authorization?.replace("Bearer ", "") ?? "");
  }

  /**
   * Ends this one token; the person's other sign-ins stay.
   */
  signOut(authorization: string | undefined): void {
    this.#tokens.delete(authorization?.replace("Bearer ", "") ?? "");
  }
}
