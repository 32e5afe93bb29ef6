/** The public endpoints for assistants: the tools, the sign-in, and descriptions of both. */
import type { Context, Hono } from "hono";
import { cors } from "hono/cors";
import { z } from "zod";
import { callerOf } from "../../core/http/caller.ts";
import { pageRoute } from "../../core/http/page.ts";
import { readBody } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { callTool } from "./call-tool.ts";
import { type Assistant, assistantWith } from "./keys.ts";
import { wholeRequest } from "./oauth/as-node.ts";
import { serveSignInPage } from "./oauth/page.ts";
import { answerSignIn, endpointOf, SCOPE } from "./oauth/provider.ts";
import { openApi } from "./openapi.ts";
import { answerAssistant } from "./protocol.ts";

/** These requests store something, so one address may make only this many within 15 minutes. */
const MAX_REQUESTS = { "/oauth/register": 20, "/oauth/authorize": 60 };
const METADATA = "/.well-known/oauth-protected-resource";

export function serveAssistants(app: Hono, service: Service): void {
  // Assistants in browsers use these too. Any page may call them, because no page has the key for the header by itself.
  const open = cors({ origin: "*", exposeHeaders: ["WWW-Authenticate", "Mcp-Session-Id"] });
  for (const path of ["/mcp", "/tools/*", "/openapi.json", "/.well-known/*"]) app.use(path, open);

  app.all("/mcp", async (c) => {
    const assistant = await assistantIn(c, service);
    return assistant ? answerAssistant(service, c.req.raw, assistant) : unauthorized(service);
  });
  app.post("/tools/:name", async (c) => {
    const assistant = await assistantIn(c, service);
    if (!assistant) return unauthorized(service);
    const fields = await readBody(c, z.unknown());
    return c.json(await callTool({ service, ...assistant }, c.req.param("name"), fields));
  });
  app.get("/openapi.json", (c) => c.json(openApi(service.publicUrl)));

  for (const path of [METADATA, `${METADATA}/mcp`]) {
    app.get(path, (c) =>
      c.json({
        resource: endpointOf(service),
        resource_name: "Halvery",
        authorization_servers: [service.publicUrl],
        scopes_supported: [SCOPE],
        bearer_methods_supported: ["header"],
      }),
    );
  }
  app.get("/.well-known/oauth-authorization-server", (c) =>
    answerSignIn(
      service,
      new Request(new URL("/.well-known/openid-configuration", c.req.url), c.req.raw),
    ),
  );
  app.get("/.well-known/openid-configuration", (c) => answerSignIn(service, c.req.raw));

  serveSignInPage(app, service);
  for (const [path, most] of Object.entries(MAX_REQUESTS)) {
    app.use(path, async (c, next) => {
      countTry(service, `${path}:${callerOf(c)}`, most);
      service.sizes.assertDisk(service.dataDir);
      await next();
    });
  }
  app.get(
    "/oauth/authorize",
    pageRoute(async (c) => {
      const reply = await answerSignIn(service, c.req.raw);
      if (reply.status < 400) return reply;
      const body = `Connect Halvery in your assistant again. What it asked for can't be answered: ${await reply.text()}.`;
      return { title: "That didn't work", body, status: reply.status };
    }),
  );
  app.all("/oauth/*", async (c) => answerSignIn(service, await wholeRequest(c)));
}

const assistantIn = (c: Context, service: Service): Promise<Assistant | undefined> =>
  assistantWith(service, c.req.header("authorization"));

/** The header tells the assistant where to sign in. */
function unauthorized(service: Service): Response {
  const { message } = refuse("UNAUTHORIZED", "This key isn't known, or it was revoked.");
  return Response.json(
    { error: "UNAUTHORIZED", message },
    {
      status: 401,
      headers: {
        "www-authenticate": `Bearer resource_metadata="${service.publicUrl}${METADATA}/mcp", scope="${SCOPE}"`,
      },
    },
  );
}
