/**
 * The way to somebody else's sign-in page and back, for whoever connects something there:
 *
 *   const url = startConnecting(service, {
 *     account: account.id,
 *     party: microsoft(service.env),
 *     scopes: ["Calendars.ReadWrite"],
 *     what: "Connect this calendar",
 *     done: (tokens) => { … },
 *   });
 *
 * The user opens the address in a browser. `done` is called once they have signed in there, and agreed there and in
 * Halvery's window.
 */
import { randomBytes } from "node:crypto";
import type { Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { pageRoute } from "../http/page.ts";
import { readForm, readQuery, text } from "../http/read.ts";
import { countTry } from "../identity/tries.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { arrive } from "./confirm-connection.ts";
import type { OAuthLogin, OAuthParty, OAuthTokens } from "./oauth.ts";

interface Wish {
  /** The id of whose connection it is. */
  account: string;
  /** Null where the service isn't set up for it. */
  party: OAuthParty | null;
  scopes: string[];
  /** Names the button with which the user agrees. */
  what: string;
  /** A refusal is shown to the user. */
  done(tokens: OAuthTokens): void;
}

interface Pending extends Wish, OAuthLogin {
  party: OAuthParty;
  since: number;
  tokens?: OAuthTokens;
  /** Stands only in the page that asks the user: others may know the state. */
  question?: string;
}

const LASTS = 10 * 60_000;
/** Of one account, in a quarter of an hour. */
const MOST_BEGUN = 50;
/** What is lost in a restart, the user starts again. */
const pendingOf = new WeakMap<Service, Pending[]>();
const makeRandom = () => randomBytes(32).toString("base64url");

export function startConnecting(service: Service, wish: Wish): string {
  const { party, account } = wish;
  countTry(service, `connect:${account}`, MOST_BEGUN);
  if (!party) throw refuse("NOT_FOUND", "This isn't set up on this service.");
  const login: Pending = {
    ...wish,
    party,
    since: service.now().getTime(),
    state: makeRandom(),
    verifier: makeRandom(),
    redirectUri: returnAddress(service),
  };
  pendingOf.set(service, [...lasting(service), login]);
  return party.pageUrl(login);
}

/** Programs on the user's own computer may come back to "localhost" and, to Microsoft, nothing more, at any port. */
function returnAddress({ ownComputer, publicUrl }: Service): string {
  if (!ownComputer) return `${publicUrl}/auth/connect/callback`;
  return `http://localhost:${new URL(publicUrl).port}`;
}

export function serveConnecting(app: Hono, service: Service): void {
  const find = (by: "state" | "question", value: string): Pending => {
    const login = lasting(service).find((one) => one[by] === value);
    if (login) return login;
    throw refuse("LINK_EXPIRED", "This took too long. Start again in Halvery.");
  };
  const returned = pageRoute(async (c) => {
    const query = readQuery(c, z.object({ state: text(100), code: text().optional() }));
    const login = find("state", query.state);
    if (!query.code) {
      return {
        title: "Not connected",
        body: `${login.party.name} didn't sign you in. Try again in Halvery.`,
      };
    }
    login.tokens = await login.party.redeem(login, query.code);
    login.question = makeRandom();
    return {
      title: `${login.what}?`,
      body: html`<p>Go on with ${whoseOf(login)} only if you began this in Halvery just now.</p>
        <form method="post" action="/auth/connect/callback"><input type="hidden" name="question" value="${login.question}"><button>${login.what}</button></form>`,
    };
  });
  app.get("/", (c, next) => (c.req.query("state") ? returned(c, next) : next()));
  app.get("/auth/connect/callback", returned);
  app.post(
    "/auth/connect/callback",
    pageRoute(async (c) => {
      const { question } = await readForm(c, z.object({ question: text(100).min(1) }));
      const login = find("question", question);
      const { account, what, tokens, done } = login;
      if (tokens) {
        arrive(service, { account, what, whose: whoseOf(login), accept: () => done(tokens) });
      }
      pendingOf.set(
        service,
        lasting(service).filter((one) => one !== login),
      );
      return BACK;
    }),
  );
}

/** What follows the agreement in the browser. */
export const BACK = {
  title: "Almost there",
  body: "Go back to Halvery and say yes there. You can close this page.",
};

function whoseOf({ tokens, party }: Pending): string {
  const { email, login } = tokens ?? {};
  if (!email) return `an account at ${party.name}`;
  return login ? `${email} (signed in as ${login})` : email;
}

function lasting(service: Service): Pending[] {
  const now = service.now().getTime();
  return (pendingOf.get(service) ?? []).filter(({ since }) => now - since <= LASTS);
}
