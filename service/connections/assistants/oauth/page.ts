/** The page where users sign in, so that an assistant may work in their account. */
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import type { InteractionResults, Provider } from "oidc-provider";
import { z } from "zod";
import { callerOf } from "../../../core/http/caller.ts";
import { type Page, pageRoute } from "../../../core/http/page.ts";
import { readForm, text } from "../../../core/http/read.ts";
import type { Identity } from "../../../core/identity/directory.ts";
import { assertPasswordUnchanged } from "../../../core/identity/proof.ts";
import { checkLogin, emailAddress } from "../../../core/identity/sign-in.ts";
import { Refusal, refuse } from "../../../core/refusal.ts";
import type { Service } from "../../../core/service.ts";
import { openInTurn } from "../../../core/store/opened.ts";
import { writeWhenFree } from "../../../core/store/wait-until-free.ts";
import { addGrantedKey } from "../keys.ts";
import { asNode } from "./as-node.ts";
import { endpointOf, isOnThisComputer, SCOPE, SIGN_IN, signInProvider } from "./provider.ts";
import { keepClient } from "./records.ts";

const answer = z.object({
  email: text(254),
  password: text(1_000),
  code: text(100).optional(),
  no: text(10).optional(),
});

export function serveSignInPage(app: Hono, service: Service): void {
  const path = `${SIGN_IN}/:uid`;
  app.get(
    path,
    pageRoute(async (c) => signInForm(await findRequest(service, c))),
  );
  app.post(
    path,
    pageRoute(async (c) => {
      const request = await findRequest(service, c);
      const given = await readForm(c, answer);
      if (given.no) return returnToAssistant(request, { error: "access_denied" });
      try {
        const email = emailAddress.safeParse(given.email).data ?? "";
        const identity = await checkLogin(service, { ...given, email }, callerOf(c));
        return returnToAssistant(request, {
          login: { accountId: identity.id, remember: false },
          consent: { grantId: await createGrant(service, request, identity) },
        });
      } catch (error) {
        if (error instanceof Refusal) return signInForm(request, given.email, error.message);
        throw error;
      }
    }),
  );
}

interface SignInRequest {
  provider: Provider;
  request: Awaited<ReturnType<typeof asNode>>;
  clientId: string;
  scope: string;
  /** The name that the program has given itself. */
  name: string;
  /** The site to which the user returns. */
  host: string;
}

/**
 * Only works in the browser where the sign-in began. Otherwise a link could let a stranger's assistant into the
 * account.
 */
async function findRequest(service: Service, c: Context): Promise<SignInRequest> {
  const provider = await signInProvider(service);
  const { url, headers } = c.req.raw;
  const request = await asNode(service, new Request(url, { headers }));
  const details = await provider.interactionDetails(request.req, request.res).catch(() => {
    throw refuse("LINK_EXPIRED", "This took too long. Connect Halvery in your assistant again.");
  });
  const { client_id, scope, redirect_uri } = details.params as Record<string, string>;
  const client = await provider.Client.find(client_id ?? "");
  if (!client || details.uid !== c.req.param("uid")) {
    throw refuse("LINK_EXPIRED", "This assistant isn't known any more. Connect it again.");
  }
  const address = redirect_uri ?? "http://localhost";
  return {
    provider,
    request,
    clientId: client.clientId,
    scope: scope ?? "",
    name: client.clientName?.slice(0, 100) || "An assistant",
    host: isOnThisComputer(address) ? "a program on this computer" : new URL(address).hostname,
  };
}

async function createGrant(
  service: Service,
  { provider, clientId, scope, name }: SignInRequest,
  identity: Identity,
): Promise<string> {
  const { id: accountId } = identity;
  const given = new provider.Grant({ accountId, clientId });
  given.addOIDCScope(scope);
  given.addResourceScope(endpointOf(service), SCOPE);
  const grant_id = await given.save();
  keepClient(service, clientId);
  const account = service.account(accountId);
  await openInTurn(account, service.updates);
  await writeWhenFree(account, (tx) => {
    assertPasswordUnchanged(service, identity);
    addGrantedKey(tx, { name, client_id: clientId, grant_id });
  });
  return grant_id;
}

/** Uses a page for the redirect, because browsers don't let a form lead to another site. */
async function returnToAssistant(
  { provider, request, name }: SignInRequest,
  result: InteractionResults,
): Promise<Page> {
  const next = await provider.interactionResult(request.req, request.res, result);
  return {
    title: `Back to ${name}`,
    body: html`<meta http-equiv="refresh" content="0;url=${next}"><p><a href="${next}">Go on</a> if nothing happens.</p>`,
  };
}

const signInForm = ({ name, host }: SignInRequest, email = "", problem = ""): Page => ({
  title: `Let ${name} into Halvery?`,
  status: problem ? 401 : 200,
  body: html`<p>It could read and change all your records, and send messages in your name. You can end that at any time in
      Settings, AI integrations. Go on only if you have just connected it yourself: the answer goes to ${host}.</p>
    ${problem && html`<p role="alert"><strong>${problem}</strong></p>`}
    <form method="post">
      <label>Email<input name="email" type="email" autocomplete="username" value="${email}" required autofocus></label>
      <label>Password<input name="password" type="password" autocomplete="current-password" required></label>
      <label>Code, if you sign in with one<input name="code" autocomplete="one-time-code"></label>
      <p><button>Sign in and allow</button></p>
      <button class="quiet" name="no" value="1" formnovalidate>Don't allow</button>
    </form>`,
});
