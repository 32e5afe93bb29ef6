/**
 * Asks a language model with the common chat API. Whoever runs the service sets `LANGUAGE_MODEL_URL`, such as
 * http://localhost:11434/v1, `LANGUAGE_MODEL_KEY`, and the model's name in `LANGUAGE_MODEL`.
 */
import { z } from "zod";
import { refuse } from "../refusal.ts";

export interface ChatMessage {
  role: "system" | "user" | "assistant";
  content: string;
}

const TIMEOUT_MS = 60_000;

const reply = z.object({
  choices: z.array(z.object({ message: z.object({ content: z.string() }) })).min(1),
});

export async function askModel<S extends z.ZodType>(
  env: Record<string, string | undefined>,
  schema: S,
  messages: ChatMessage[],
): Promise<z.output<S>> {
  const { LANGUAGE_MODEL_URL: url, LANGUAGE_MODEL_KEY: key, LANGUAGE_MODEL: model } = env;
  if (!url || !key) {
    throw refuse(
      "NOT_FOUND",
      "This needs a language model, and none is set up on this service. Fill in the brief in Settings → Frontdesk instead.",
    );
  }
  try {
    const response = await fetch(`${url.replace(/\/+$/, "")}/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
      body: JSON.stringify({ model, messages, response_format: { type: "json_object" } }),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`status ${response.status}`);
    const [choice] = reply.parse(await response.json()).choices;
    return schema.parse(JSON.parse(choice?.message.content ?? ""));
  } catch (error) {
    console.warn("[language model]", (error as Error).message);
    throw refuse("MODEL_FAILED", "The language model gave no useful answer. Try again.");
  }
}
