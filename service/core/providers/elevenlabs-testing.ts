/** A fake ElevenLabs for tests, with voices, transcripts, agents and their calls. */
import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onTestFinished } from "vitest";

interface Agent {
  name: string;
  conversation_config: {
    agent: { first_message: string; prompt: { prompt: string; timezone: string } };
  };
}

interface Call {
  agent_id: string;
  from_number: string;
  to_number: string;
  direction: "inbound" | "outbound";
  conversation_initiation_client_data: { dynamic_variables: Record<string, string> };
}

export interface FakeConversation {
  id: string;
  call: Call;
  status: string;
  seconds: number;
  /** What is said, such as "agent: Hello". */
  turns: string[];
  findings: Record<string, unknown>;
  started: number;
}

export interface FakeElevenLabs {
  env: { ELEVENLABS_URL: string };
  agents: Map<string, Agent>;
  conversations: FakeConversation[];
  spokenTexts: string[];
  requests: string[];
  /**
   * How it replies to all requests: "refused" if the user has deleted the key, "empty" if there is no credit for
   * calls.
   */
  state: "there" | "refused" | "away" | "empty";
  /** Returns the agent's prompt with the values of this call. */
  promptOf(conversation: FakeConversation): string;
}

/** The key with all rights. "empty" has no credit, "narrow" has few rights, and all others are refused. */
export const ELEVENLABS_KEY = "good";

export async function fakeElevenLabs(now: () => Date): Promise<FakeElevenLabs> {
  const fake: FakeElevenLabs = {
    env: { ELEVENLABS_URL: "" },
    agents: new Map(),
    conversations: [],
    spokenTexts: [],
    requests: [],
    state: "there",
    promptOf({ call }) {
      const text = fake.agents.get(call.agent_id)?.conversation_config.agent.prompt.prompt ?? "";
      return filled(text, call);
    },
  };
  const app = new Hono();
  const refusal = (status: string, message: string) => ({ detail: { status, message } });
  app.use(async (c, next) => {
    fake.requests.push(`${c.req.method} ${c.req.path}`);
    const key = c.req.header("xi-api-key");
    if (key === "empty") return c.json(refusal("quota_exceeded", "0 credits"), 401);
    if (key === "narrow") return c.json(refusal("missing_permissions", "Lacks voices_read"), 401);
    if (fake.state === "away") return c.text("Bad gateway", 502);
    if (key !== ELEVENLABS_KEY || fake.state === "refused")
      return c.json(refusal("invalid_api_key", "Invalid"), 401);
    return next();
  });
  app.get("/v1/voices", (c) => c.json({ voices: [{ voice_id: "v1" }] }));
  app.post("/v1/text-to-speech/v1", async (c) => {
    fake.spokenTexts.push((await c.req.json()).text);
    return c.body("ID3");
  });
  app.post("/v1/speech-to-text", async (c) => {
    const { file } = await c.req.parseBody();
    return c.json({ text: file instanceof File ? ` ${await file.text()}\n` : "" });
  });
  serveAgents(app.basePath("/v1/convai"), fake, now);
  const server = serve({ fetch: app.fetch, hostname: "127.0.0.1", port: 0 });
  await new Promise<void>((there) => server.once("listening", there));
  onTestFinished(() => void server.close());
  fake.env.ELEVENLABS_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return fake;
}

function filled(
  text: string,
  { conversation_initiation_client_data: { dynamic_variables } }: Call,
) {
  return text.replace(/\{\{(\w+)\}\}/g, (_, name) => {
    const value = dynamic_variables[name];
    if (value === undefined) throw new Error(`Missing required dynamic variable ${name}`);
    return value;
  });
}

function serveAgents(app: Hono, fake: FakeElevenLabs, now: () => Date): void {
  const { agents, conversations } = fake;
  const nothing = { detail: { status: "document_not_found", message: "It isn't there" } };
  app.get("/agents", (c) => {
    const found = [...agents].map(([agent_id, { name }]) => ({ agent_id, name }));
    return c.json({ agents: found, has_more: false });
  });
  let made = 0;
  let registered = 0;
  app.post("/agents/create", async (c) => {
    const agent_id = `agent_${++made}`;
    agents.set(agent_id, await c.req.json());
    return c.json({ agent_id });
  });
  app.patch("/agents/:id", async (c) => {
    const id = c.req.param("id");
    const agent = agents.get(id);
    if (!agent) return c.json(nothing, 404);
    agents.set(id, { ...agent, ...(await c.req.json()) });
    return c.json({ agent_id: id });
  });
  app.delete("/agents/:id", (c) => {
    agents.delete(c.req.param("id"));
    return c.body(null, 204);
  });
  app.post("/twilio/register-call", async (c) => {
    const call: Call = await c.req.json();
    if (fake.state === "empty") {
      return c.json({ detail: { status: "quota_exceeded", message: "0 credits" } }, 401);
    }
    const agent = agents.get(call.agent_id);
    if (!agent) return c.json(nothing, 404);
    const { first_message, prompt } = agent.conversation_config.agent;
    filled(prompt.prompt, call);
    const id = `conv_${++registered}`;
    conversations.unshift({
      id,
      call,
      status: "in-progress",
      seconds: 0,
      turns: [`agent: ${filled(first_message, call)}`],
      findings: {},
      started: Math.floor(now().getTime() / 1_000),
    });
    return c.text(
      `<?xml version="1.0"?><Response><Connect><Stream url="wss://x"><Parameter name="conversation_id" value="${id}"/></Stream></Connect></Response>`,
    );
  });
  app.get("/conversations", (c) => {
    const { agent_id, call_start_after_unix } = c.req.query();
    const found = conversations.filter(
      ({ call, started }) => call.agent_id === agent_id && started >= Number(call_start_after_unix),
    );
    return c.json({
      conversations: found.map(({ id, status, started, seconds }) => ({
        conversation_id: id,
        status,
        start_time_unix_secs: started,
        call_duration_secs: seconds,
      })),
      has_more: false,
    });
  });
  app.get("/conversations/:id", (c) => {
    const found = conversations.find(({ id }) => id === c.req.param("id"));
    return found ? c.json(detailsOf(found)) : c.json(nothing, 404);
  });
  app.delete("/conversations/:id", (c) => {
    const at = conversations.findIndex(({ id }) => id === c.req.param("id"));
    if (at < 0) return c.json(nothing, 404);
    conversations.splice(at, 1);
    return c.body(null, 204);
  });
  app.get("/conversations/:id/audio", (c) => c.body("ID3 of a talk"));
}

function detailsOf({ id, call, status, seconds, turns, findings, started }: FakeConversation) {
  const isInbound = call.direction === "inbound";
  const isDone = status === "done";
  return {
    conversation_id: id,
    status,
    has_audio: isDone,
    transcript: turns.map((turn) => {
      const [role, message] = turn.split(": ");
      return { role, message };
    }),
    metadata: {
      start_time_unix_secs: started,
      call_duration_secs: seconds,
      cost_fiat: isDone ? 0.12 : null,
      termination_reason: "",
      phone_call: {
        type: "twilio",
        direction: call.direction,
        call_sid: call.conversation_initiation_client_data.dynamic_variables.call_sid,
        agent_number: isInbound ? call.to_number : call.from_number,
        external_number: isInbound ? call.from_number : call.to_number,
      },
    },
    analysis: isDone
      ? {
          transcript_summary: "They talked.",
          data_collection_results: Object.fromEntries(
            Object.entries(findings).map(([name, value]) => [name, { value }]),
          ),
        }
      : null,
  };
}
