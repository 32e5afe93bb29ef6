/** The endpoints of the keys of assistants. */
import { z } from "zod";
import type { McpEndpoint } from "../../../domain/api/connections.ts";
import type { App } from "../../core/area.ts";
import { reachOf } from "../../core/http/public-address.ts";
import { name, readBody } from "../../core/http/read.ts";
import type { Service } from "../../core/service.ts";
import { createKey, listKeys, revokeKey } from "./keys.ts";
import { endpointOf } from "./oauth/provider.ts";

export function keyRoutes(app: App, service: Service): void {
  app.get("/mcp-keys/endpoint", (c) =>
    c.json({ url: endpointOf(service), reach: reachOf(service) } satisfies McpEndpoint),
  );
  app.get("/mcp-keys", (c) => c.json({ keys: listKeys(c.var.account) }));
  app.post("/mcp-keys", async (c) => {
    const fields = await readBody(c, z.object({ name: name() }));
    return c.json(
      c.var.account.write((tx) => {
        // Signing out all others revokes the existing keys, so an ended session must not create another one.
        c.var.assertSignedIn();
        return createKey(service, tx, fields.name);
      }),
      201,
    );
  });
  app.delete("/mcp-keys/:id", async (c) => {
    await revokeKey(service, c.var.account, c.req.param("id"));
    return c.json({ ok: true });
  });
}
