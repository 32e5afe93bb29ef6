import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
  OAuthTokens,
  StoredOAuthClientInformation,
} from "@modelcontextprotocol/client";
import {
  Client,
  StreamableHTTPClientTransport,
  UnauthorizedError,
} from "@modelcontextprotocol/client";
import { Validator } from "@seriousme/openapi-schema-validator";
import { expect, test, vi } from "vitest";
import type { McpKey, McpKeyCreated } from "../../../domain/api/connections.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { billingAccount } from "../../billing/testing.ts";
import { changeDuringSignIn } from "../../core/identity/testing.ts";
import { slowRequest, type TestService, testService } from "../../testing.ts";

const PUBLIC = "http://localhost:4000";
const ENDPOINT = new URL(`${PUBLIC}/mcp`);
const EMAIL = "maya@shop.test";

async function shop() {
  const on = testService({ publicUrl: () => PUBLIC });
  const client = await on.signUp(EMAIL);
  return {
    on,
    ...client,
    async makeKey(name = "Script") {
      return (await client.call<McpKeyCreated>("POST", "/mcp-keys", { name })).body;
    },
    keys: async () => (await client.call<{ keys: McpKey[] }>("GET", "/mcp-keys")).body.keys,
  };
}

const fetchFrom =
  ({ service }: TestService) =>
  (url: string | URL, init?: RequestInit) =>
    service.fetch(new Request(url, init), "127.0.0.1");

/** An assistant on the user's computer, with the official client. */
function assistant(on: TestService) {
  const kept: {
    client?: StoredOAuthClientInformation;
    tokens?: OAuthTokens;
    verifier?: string;
    page?: URL;
    discovered?: OAuthDiscoveryState;
  } = {};
  const authProvider: OAuthClientProvider = {
    redirectUrl: "http://localhost:5555/callback",
    clientMetadata: {
      client_name: "Helper",
      redirect_uris: ["http://localhost:5555/callback"],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
    },
    clientInformation: () => kept.client,
    saveClientInformation: (client) => {
      kept.client = client;
    },
    tokens: () => kept.tokens,
    saveTokens: (tokens) => {
      kept.tokens = tokens;
    },
    redirectToAuthorization: (page) => {
      kept.page = page;
    },
    saveCodeVerifier: (verifier) => {
      kept.verifier = verifier;
    },
    codeVerifier: () => kept.verifier ?? "",
    saveDiscoveryState: (state) => {
      kept.discovered = state;
    },
    discoveryState: () => kept.discovered,
    invalidateCredentials: () => {
      kept.tokens = undefined;
    },
  };
  const transport = () =>
    new StreamableHTTPClientTransport(ENDPOINT, { authProvider, fetch: fetchFrom(on) });
  return {
    kept,
    transport,
    async connect() {
      const client = new Client({ name: "helper", version: "1.0.0" });
      await client.connect(transport());
      return client;
    },
  };
}

interface Shown {
  url: URL;
  text: string;
}

/** A browser, as far as the sign-in needs one. Returns the last page and its address. */
function browser(on: TestService) {
  const cookies = new Map<string, string>();
  return async function open(url: URL, form?: Record<string, string>): Promise<Shown> {
    const reply = await fetchFrom(on)(url, {
      method: form ? "POST" : "GET",
      headers: { cookie: [...cookies].map((pair) => pair.join("=")).join("; ") },
      ...(form && { body: new URLSearchParams(form) }),
    });
    for (const cookie of reply.headers.getSetCookie()) {
      const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
      cookies.set(name, value);
    }
    const text = await reply.text();
    const next =
      reply.headers.get("location") ??
      /http-equiv="refresh" content="0;url=([^"]+)"/.exec(text)?.[1];
    if (!next) return { url, text };
    const to = new URL(next.replaceAll("&amp;", "&"), url);
    return to.origin === PUBLIC ? open(to) : { url: to, text };
  };
}

const LOGIN = { email: EMAIL, password: "correct horse" };

/** Signs in on the page that the assistant has opened. Returns the page to which that leads. */
async function signIn(on: TestService, page: URL | undefined, login: Record<string, string>) {
  const open = browser(on);
  const question = await open(page as URL);
  expect(question.text).toContain("Let Helper into Halvery?");
  return open(question.url, login);
}

test("the official client signs in, finds a contact and creates a task, until its key is revoked", async () => {
  const { on, call, account, keys } = await shop();
  await call("POST", "/contacts", { first_name: "Ada", phone: "416 555 0111" });
  const helper = assistant(on);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  const { url } = await signIn(on, helper.kept.page, LOGIN);
  expect(url.href).toContain("http://localhost:5555/callback?code=");
  await helper.transport().finishAuth(url.searchParams);
  expect(await keys()).toMatchObject([{ name: "Helper", revoked_at: null }]);

  const client = await helper.connect();
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toContain("find_contacts");
  const use = async (name: string, args: object) => {
    const { content, isError } = await client.callTool({ name, arguments: { ...args } });
    const { text } = content[0] as { text: string };
    return isError ? text : JSON.parse(text);
  };
  const { contacts } = await use("find_contacts", { search: "555-0111" });
  expect(contacts).toMatchObject([{ first_name: "Ada" }]);
  await use("create_task", { title: "Call", contact_id: contacts[0].id });
  expect(account.all("SELECT title, contact_id FROM tasks")).toEqual([
    { title: "Call", contact_id: contacts[0].id },
  ]);
  expect(await use("create_task", {})).toContain("Title");

  const former = helper.kept.tokens;
  helper.kept.tokens = { ...(former as OAuthTokens), access_token: "outdated" };
  await helper.connect();
  expect(helper.kept.tokens.access_token).not.toBe("outdated");

  const [key] = await keys();
  await call("DELETE", `/mcp-keys/${key?.id}`);
  await expect(client.listTools()).rejects.toThrow(UnauthorizedError);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  expect((await keys())[0]?.revoked_at).not.toBeNull();
});

test("an assistant may renew its access several times at once, but a used token that comes back later ends its key", async () => {
  const { on, keys } = await shop();
  const helper = assistant(on);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  const { url } = await signIn(on, helper.kept.page, LOGIN);
  await helper.transport().finishAuth(url.searchParams);
  const { client, tokens } = helper.kept;
  const renew = async () => {
    const body = new URLSearchParams({
      grant_type: "refresh_token",
      client_id: client?.client_id ?? "",
      refresh_token: tokens?.refresh_token ?? "",
    });
    const reply = await fetchFrom(on)(`${PUBLIC}/oauth/token`, { method: "POST", body });
    return { status: reply.status, ...((await reply.json()) as { access_token?: string }) };
  };
  for (const { status, access_token = "" } of [await renew(), await renew()]) {
    expect(status).toBe(200);
    expect((await on.as(access_token)("POST", "/tools/list_tags", {})).status).toBe(200);
  }
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  expect((await renew()).status).toBe(400);
  vi.restoreAllMocks();
  expect((await keys())[0]?.revoked_at).not.toBeNull();
});

test("an assistant can't sign in with the old password while it is changed", async () => {
  const { on, account } = await shop();
  const helper = assistant(on);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  const signingIn = signIn(on, helper.kept.page, LOGIN);
  await changeDuringSignIn(on.service, EMAIL);
  expect((await signingIn).text).toContain("Invalid email or password.");
  expect(account.all("SELECT id FROM assistant_keys")).toEqual([]);
});

test.each([
  ["a new password", "/me/password", { current_password: LOGIN.password }],
  ["signing out the others", "/me/sessions/sign-out-others", {}],
])("%s ends all assistants", async (_, path, body) => {
  const { on, call, makeKey, keys } = await shop();
  const helper = assistant(on);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  const { url } = await signIn(on, helper.kept.page, LOGIN);
  await helper.transport().finishAuth(url.searchParams);
  const script = on.as((await makeKey()).token);
  expect((await call("POST", path, { ...body, new_password: "battery staple" })).status).toBe(200);
  expect((await script("POST", "/tools/list_tags", {})).status).toBe(401);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  expect((await keys()).filter(({ revoked_at }) => revoked_at === null)).toEqual([]);
  const next = on.as((await makeKey()).token);
  expect((await next("POST", "/tools/list_tags", {})).status).toBe(200);
});

test("a sign-in needs the browser in which it began, the right password, and consent", async () => {
  const { on, keys } = await shop();
  const helper = assistant(on);
  await expect(helper.connect()).rejects.toThrow(UnauthorizedError);
  const open = browser(on);
  const broken = new URL("/oauth/authorize?client_id=gone", PUBLIC);
  expect((await open(broken)).text).toContain("Connect Halvery in your assistant again.");
  const { url } = await open(helper.kept.page as URL);
  expect((await browser(on)(url, LOGIN)).text).toContain("took too long");
  expect((await open(url, { ...LOGIN, password: "guess" })).text).toContain("Invalid email or");
  expect(await keys()).toEqual([]);
  const refused = await open(url, { email: "", password: "", no: "1" });
  expect(refused.url.searchParams.get("error")).toBe("access_denied");
  expect(await keys()).toEqual([]);
});

test.each([
  ["https://127.evil.test/back", "127.evil.test"],
  ["http://127.0.0.1:5555/back", "a program on this computer"],
  ["helper:/back", "a program on this computer"],
])("whoever signs in for %s reads that the answer goes to %s", async (address, who) => {
  const { on } = await shop();
  const about = {
    redirect_uris: [address],
    application_type: address.startsWith("https:") ? "web" : "native",
    token_endpoint_auth_method: "none",
  };
  const { body } = await on.call<{ client_id: string }>("POST", "/oauth/register", about);
  const asked = new URLSearchParams({
    client_id: body.client_id,
    redirect_uri: address,
    response_type: "code",
    scope: "account",
    code_challenge: "a".repeat(43),
    code_challenge_method: "S256",
  });
  const { text } = await browser(on)(new URL(`/oauth/authorize?${asked}`, PUBLIC));
  expect(text).toContain(`the answer goes to ${who}.`);
});

test("a key works until it is revoked, and only in its own account", async () => {
  const { on, call, account, makeKey, keys } = await shop();
  const { token, key } = await makeKey();
  expect(token.startsWith(key.prefix)).toBe(true);
  expect(JSON.stringify(account.all("SELECT * FROM assistant_keys"))).not.toContain(token);
  const script = on.as(token);
  expect((await script("POST", "/tools/create_contact", { first_name: "Ada" })).status).toBe(200);
  const log = account.get<{ by: string }>(
    "SELECT metadata ->> '$.by.name' AS by FROM activity WHERE entity_type = 'contact'",
  );
  expect(log).toEqual({ by: "Script" });

  const stranger = await on.signUp();
  const own = await stranger.call<McpKeyCreated>("POST", "/mcp-keys", { name: "Theirs" });
  const theirs = on.as(own.body.token);
  const ada = account.get<{ id: string }>("SELECT id FROM contacts") as { id: string };
  expect((await theirs("POST", "/tools/get_contact", ada)).status).toBe(404);
  const note = { body: "x", contact_id: ada.id };
  expect((await theirs("POST", "/tools/create_note", note)).status).toBe(400);
  expect((await theirs("POST", "/tools/find_contacts", {})).body).toEqual({ contacts: [] });
  expect((await stranger.call("DELETE", `/mcp-keys/${key.id}`)).status).toBe(404);
  // Only pages may do some things, such as creating keys.
  expect((await script("GET", "/mcp-keys")).status).toBe(401);

  const slow = slowRequest(`${PUBLIC}/tools/find_contacts`, "application/json", "{}");
  slow.request.headers.set("authorization", `Bearer ${token}`);
  const finding = on.service.fetch(slow.request);
  await call("DELETE", `/mcp-keys/${key.id}`);
  slow.end();
  expect((await finding).status).toBe(401);
  expect((await script("POST", "/tools/find_contacts", {})).status).toBe(401);
  expect((await keys())[0]).toMatchObject({ id: key.id, name: "Script" });
});

test.each([
  ["", {}],
  ["Bearer ", {}],
  ["Bearer hvk_", {}],
  [`Bearer hvk_${"A".repeat(67)}`, {}],
  ["Bearer nothing", {}],
])("the token %j is refused, and the reply says where to sign in", async (authorization) => {
  const { on } = await shop();
  const reply = await fetchFrom(on)(ENDPOINT, {
    method: "POST",
    headers: { authorization },
    body: "{}",
  });
  expect(reply.status).toBe(401);
  const where = /resource_metadata="([^"]+)"/.exec(
    reply.headers.get("www-authenticate") ?? "",
  )?.[1];
  const about = await (await fetchFrom(on)(where ?? "")).json();
  expect(about).toMatchObject({ resource: ENDPOINT.href, authorization_servers: [PUBLIC] });
});

test("workflows run at most 30 times an hour, with all keys together", async () => {
  const { on, call, makeKey } = await shop();
  const steps = [{ type: "apply_tag", config: { tag_name: "x" } }];
  const { body } = await call<{ workflow: { id: string } }>("POST", "/workflows", {
    name: "W",
    trigger_type: "manual",
    steps,
  });
  const keys = [on.as((await makeKey()).token), on.as((await makeKey()).token)];
  const run = (n: number) =>
    keys[n % 2]?.("POST", "/tools/run_workflow", { id: body.workflow.id, request_id: `${n}` });
  for (let n = 0; n < 30; n++) expect((await run(n))?.status).toBe(200);
  expect((await run(30))?.status).toBe(429);
  on.setTime(HOUR_MS);
  expect((await run(31))?.status).toBe(200);
  await on.service.tick();
});

test.each([
  ["apply_tag", { tag_name: "x", record: "contacts", record_ids: Array(501).fill("x") }, "500"],
  [
    "send_email",
    { to: Array(51).fill({ email: "a@x.test" }), subject: "s", body_text: "b", request_id: "1" },
    "50 people",
  ],
  ["__proto__", {}, "no tool"],
  ["find_contacts", { limit: 5_000 }, "50"],
  // The search would find everybody.
  ["find_contacts", { query: "ada" }, '"query"'],
  ["create_contact", { notes: "x", first_name: " " }, "needs a name"],
  ["create_contact", { first_name: "Ada", mail: "ada@x.test" }, '"mail"'],
])("%s refuses fields and values that it doesn't take", async (name, fields, why) => {
  const { on, makeKey } = await shop();
  const script = on.as((await makeKey()).token);
  const { status, body } = await script("POST", `/tools/${name}`, fields);
  expect(status).toBeGreaterThanOrEqual(400);
  expect(body.message).toContain(why);
});

test("invoices and quotes are found without the sums of other customers", async () => {
  const { service, call, draft, quotePayload } = await billingAccount();
  const { id } = await draft();
  await call("POST", `/invoices/${id}/issue`);
  await call("POST", "/quotes", quotePayload());
  const { body } = await call<McpKeyCreated>("POST", "/mcp-keys", { name: "Script" });
  const find = async (kind: string, q: string) =>
    (await service.as(body.token)("POST", `/tools/find_${kind}`, { q })).body;
  expect(await find("invoices", "ada")).toMatchObject({ invoices: [{ id }], total: 1 });
  expect(await find("invoices", "bob")).toEqual({ invoices: [], total: 0 });
  expect(await find("quotes", "bob")).toEqual({ quotes: [], total: 0 });
});

test("every list can be read, and the tools are described in valid OpenAPI", async () => {
  const { on, makeKey } = await shop();
  const script = on.as((await makeKey()).token);
  const { body } = await on.call<{ paths: Record<string, object> }>("GET", "/openapi.json");
  const { valid, errors } = await new Validator().validate(body);
  expect(errors).toBeUndefined();
  expect(valid).toBe(true);
  const lists = Object.keys(body.paths).filter((path) => /\/(find|list)_/.test(path));
  expect(lists.length).toBeGreaterThan(10);
  for (const path of lists) {
    const { status, body: reply } = await script("POST", path, {});
    expect([path, status, reply.message]).toEqual([path, 200, undefined]);
  }
});

test("registering a program can't make the service send requests, and is limited", async () => {
  const { on } = await shop();
  const introduce = async (fields: object) => {
    const redirect_uris = ["https://helper.test/back"];
    const { status } = await on.call("POST", "/oauth/register", { redirect_uris, ...fields });
    return status;
  };
  const keys = "http://169.254.169.254/keys";
  const byKey = { token_endpoint_auth_method: "private_key_jwt", jwks_uri: keys };
  expect(await introduce(byKey)).toBe(400);
  expect(await introduce({ sector_identifier_uri: keys, subject_type: "pairwise" })).toBe(400);
  for (const address of ["javascript:alert(1)", "http://helper.test/back"]) {
    expect(await introduce({ redirect_uris: [address] })).toBe(400);
  }
  for (let at = 4; at < 20; at++) expect(await introduce({})).toBe(201);
  expect(await introduce({})).toBe(429);
});
