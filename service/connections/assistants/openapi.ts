/** Describes the tools as OpenAPI, for programs that use that instead of the Model Context Protocol. */
import { REFUSALS } from "../../../domain/errors.ts";
import { describeTools } from "./call-tool.ts";

const json = (schema: object) => ({ content: { "application/json": { schema } } });

export const openApi = (url: string): object => ({
  openapi: "3.1.0",
  info: {
    title: "Halvery",
    version: "1.0.0",
    description:
      "Each request acts for the user who made the key, within the limits of assistants.",
  },
  servers: [{ url }],
  security: [{ key: [] }],
  paths: Object.fromEntries(
    describeTools().map(({ name, what, schema }) => [
      `/tools/${name}`,
      {
        post: {
          operationId: name,
          summary: what,
          requestBody: { required: true, ...json(schema) },
          responses: {
            200: { description: "What was found or done.", ...json({ type: "object" }) },
            default: {
              description: "Nothing was done.",
              ...json({ $ref: "#/components/schemas/Refusal" }),
            },
          },
        },
      },
    ]),
  ),
  components: {
    securitySchemes: { key: { type: "http", scheme: "bearer" } },
    schemas: {
      Refusal: {
        type: "object",
        required: ["error", "message"],
        properties: {
          error: { type: "string", enum: Object.keys(REFUSALS) },
          message: { type: "string" },
        },
      },
    },
  },
});
