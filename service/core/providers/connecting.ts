/**
 * Signs the user in at a provider, to connect something there:
 *
 *   const url = startConnecting(service, {
 *     account: account.id,
 *     provider: microsoft(service.env),
 *     scopes: ["Calendars.ReadWrite"],
 *     what: "Connect this calendar",
 *     done: (tokens) => { … },
 *   });
 *
 * The user opens the link in a browser. `done` is called after they have signed in there, and have confirmed both in
 * the browser and in Halvery's window.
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
import { askToConfirm } from "./confirm-connection.ts";
import type { OAuthLogin, OAuthProvider, OAuthTokens } from "./oauth.ts";

interface ConnectionRequest {
  account: string;
  /** Null if the provider isn't set up on this service. */
  provider: OAuthProvider | null;
  scopes: string[];
  what: string;
  /** Errors are shown to the user. */
  done(tokens: OAuthTokens): void;
}

interface Pending extends ConnectionRequest, OAuthLogin {
  provider: OAuthProvider;
  since: number;
  tokens?: OAuthTokens;
  /** Only the confirmation page contains this value. Others may know the state. */
  question?: string;
}

const LOGIN_TIMEOUT_MS = 10 * 60_000;
const MAX_LOGINS = 50;
/** After a restart of the service, the user has to start again. */
const pendingLogins = new WeakMap<Service, Pending[]>();
const makeRandom = () => randomBytes(32).toString("base64url");

export function startConnecting(service: Service, request: ConnectionRequest): string {
  const { provider, account } = request;
  countTry(service, `connect:${account}`, MAX_LOGINS);
  if (!provider) throw refuse("NOT_FOUND", "This isn't set up on this service.");
  const login: Pending = {
    ...request,
    provider,
    since: service.now().getTime(),
    state: makeRandom(),
    verifier: makeRandom(),
    redirectUri: returnAddress(service),
  };
  pendingLogins.set(service, [...unexpired(service), login]);
  return provider.pageUrl(login);
}

/**
 * Providers allow "localhost" with any port for programs on the user's own computer. Microsoft doesn't allow a path
 * there.
 */
function returnAddress({ ownComputer, publicUrl }: Service): string {
  if (!ownComputer) return `${publicUrl}/auth/connect/callback`;
  return `http://localhost:${new URL(publicUrl).port}`;
}

export function serveConnecting(app: Hono, service: Service): void {
  const find = (by: "state" | "question", value: string): Pending => {
    const login = unexpired(service).find((entry) => entry[by] === value);
    if (login) return login;
    throw refuse("LINK_EXPIRED", "This took too long. Start again in Halvery.");
  };
  const returned = pageRoute(async (c) => {
    const query = readQuery(c, z.object({ state: text(100), code: text().optional() }));
    const login = find("state", query.state);
    if (!query.code) {
      return {
        title: "Not connected",
        body: `${login.provider.name} didn't sign you in. Try again in Halvery.`,
      };
    }
    login.tokens = await login.provider.redeem(login, query.code);
    login.question = makeRandom();
    return {
      title: `${login.what}?`,
      body: html`<p>Go on with ${describeUser(login)} only if you began this in Halvery just now.</p>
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
        askToConfirm(service, {
          account,
          what,
          whose: describeUser(login),
          accept: () => done(tokens),
        });
      }
      pendingLogins.set(
        service,
        unexpired(service).filter((entry) => entry !== login),
      );
      return GO_BACK_PAGE;
    }),
  );
}

export const GO_BACK_PAGE = {
  title: "Almost there",
  body: "Go back to Halvery and say yes there. You can close this page.",
};

function describeUser({ tokens, provider }: Pending): string {
  const { email, login } = tokens ?? {};
  if (!email) return `an account at ${provider.name}`;
  return login ? `${email} (signed in as ${login})` : email;
}

function unexpired(service: Service): Pending[] {
  const now = service.now().getTime();
  return (pendingLogins.get(service) ?? []).filter(({ since }) => now - since <= LOGIN_TIMEOUT_MS);
}
