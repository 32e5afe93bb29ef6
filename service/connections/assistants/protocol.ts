/** Serves the Model Context Protocol, by which assistants use tools. Its library is loaded with the first request. */
import type { McpHttpHandler } from "@modelcontextprotocol/server";
import { refusalFor } from "../../core/http/failure.ts";
import type { Service } from "../../core/service.ts";
import { callTool, describeTools } from "./call-tool.ts";
import type { Assistant } from "./keys.ts";

const ABOUT =
  "Halvery keeps the contacts, deals, tasks, messages and invoices of a small business. Begin with get_account. Ask the user before you send anything to others.";

/** A megabyte. A body with millions of fields would take a second to read. */
const MAX_BYTES = 1024 * 1024;

const handlers = new WeakMap<Service, Promise<McpHttpHandler>>();

export async function answerAssistant(
  service: Service,
  request: Request,
  assistant: Assistant,
): Promise<Response> {
  const handler = handlers.get(service) ?? create(service);
  handlers.set(service, handler);
  const { id } = assistant.by;
  const authInfo = { token: "", clientId: id, scopes: [], extra: { assistant } };
  return (await handler).fetch(request, { authInfo });
}

async function create(service: Service): Promise<McpHttpHandler> {
  const { createMcpHandler, Server } = await import("@modelcontextprotocol/server");
  return createMcpHandler(
    ({ authInfo }) => {
      const work = { service, ...(authInfo?.extra?.assistant as Assistant) };
      const server = new Server(
        { name: "halvery", title: "Halvery", version: "1.0.0" },
        { capabilities: { tools: {} }, instructions: ABOUT },
      );
      server.setRequestHandler("tools/list", () => ({
        tools: describeTools().map(({ name, what, reads, schema }) => ({
          name,
          description: what,
          inputSchema: schema,
          annotations: { readOnlyHint: reads },
        })),
      }));
      server.setRequestHandler("tools/call", async ({ params }) => {
        try {
          const result = await callTool(work, params.name, params.arguments ?? {});
          return { content: [{ type: "text", text: JSON.stringify(result) }] };
        } catch (error) {
          // The assistant reads what is wrong, and can correct its call.
          const { message } = refusalFor(error);
          return { isError: true, content: [{ type: "text", text: message }] };
        }
      });
      return server;
    },
    {
      maxRequestBodySize: MAX_BYTES,
      onerror: (error) => console.debug("[assistants]", error.message),
    },
  );
}
