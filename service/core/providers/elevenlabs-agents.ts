/** Manages agents at ElevenLabs, and reads their phone calls. */
import { z } from "zod";
import type { TranscriptTurn } from "../../../domain/api/frontdesk.ts";
import type { ElevenLabs } from "./elevenlabs.ts";

/** The settings of an agent, with the facts to extract after each call (`findings`). */
export interface AgentSetup {
  /** May contain `{{names}}` of values that each call provides. */
  prompt: string;
  firstMessage: string;
  zone: string;
  longestSeconds: number;
  findings: Record<string, { type: "string" | "boolean"; description: string; enum?: string[] }>;
}

const agent = z.object({ agent_id: z.string() });
const agents = z.object({ agents: z.array(agent.extend({ name: z.string() })) });

const phoneCall = z.object({
  call_sid: z.string(),
  direction: z.enum(["inbound", "outbound"]),
  agent_number: z.string(),
  external_number: z.string(),
});
const summary = z.object({
  conversation_id: z.string(),
  status: z.enum(["initiated", "in-progress", "processing", "done", "failed"]),
});
const page = z.object({
  conversations: z.array(summary),
  next_cursor: z.string().nullish(),
  has_more: z.boolean(),
});
const conversation = summary.extend({
  has_audio: z.boolean(),
  transcript: z.array(z.object({ role: z.string(), message: z.string().nullish() })),
  metadata: z.object({
    start_time_unix_secs: z.number(),
    call_duration_secs: z.number(),
    cost_fiat: z.number().nullish(),
    termination_reason: z.string().nullish(),
    // Only calls through Twilio matter here.
    phone_call: phoneCall.nullish().catch(null),
  }),
  analysis: z
    .object({
      transcript_summary: z.string(),
      data_collection_results: z.record(z.string(), z.object({ value: z.unknown() })).default({}),
    })
    .nullish(),
});

export type ConversationSummary = z.output<typeof summary>;

export interface Conversation {
  id: string;
  status: ConversationSummary["status"];
  call: z.output<typeof phoneCall> | null;
  startedAt: string;
  seconds: number;
  /** US cents. Null until the costs are known. */
  cents: number | null;
  endedBecause: string;
  turns: TranscriptTurn[];
  summary: string | null;
  findings: Record<string, unknown>;
  hasSound: boolean;
}

const ROOT = "/v1/convai";

export function agentsOf({ ask, request }: ElevenLabs) {
  return {
    async find(name: string): Promise<string | undefined> {
      const query = new URLSearchParams({ search: name, page_size: "100" });
      const found = await ask(agents, `${ROOT}/agents?${query}`);
      return found.agents.find((candidate) => candidate.name === name)?.agent_id;
    },
    async add(name: string, setup: AgentSetup): Promise<string> {
      const body = { name, ...settingsOf(setup) };
      return (await ask(agent, `${ROOT}/agents/create`, { body })).agent_id;
    },
    async change(id: string, setup: AgentSetup): Promise<void> {
      await request(`${ROOT}/agents/${id}`, { method: "PATCH", body: settingsOf(setup) });
    },
    async remove(id: string): Promise<void> {
      await request(`${ROOT}/agents/${id}`, { method: "DELETE" });
    },
    async conversations(agentId: string, since: Date): Promise<ConversationSummary[]> {
      const query = new URLSearchParams({
        agent_id: agentId,
        call_start_after_unix: String(Math.floor(since.getTime() / 1_000)),
        page_size: "100",
      });
      const found: ConversationSummary[] = [];
      for (;;) {
        const { conversations, has_more, next_cursor } = await ask(
          page,
          `${ROOT}/conversations?${query}`,
        );
        found.push(...conversations);
        if (!has_more || !next_cursor) return found;
        query.set("cursor", next_cursor);
      }
    },
    async conversation(id: string): Promise<Conversation> {
      const found = await ask(conversation, `${ROOT}/conversations/${id}`);
      const { metadata, analysis } = found;
      const cost = metadata.cost_fiat;
      return {
        id,
        status: found.status,
        call: metadata.phone_call ?? null,
        startedAt: new Date(metadata.start_time_unix_secs * 1_000).toISOString(),
        seconds: metadata.call_duration_secs,
        cents: typeof cost === "number" ? Math.round(cost * 100) : null,
        endedBecause: metadata.termination_reason ?? "",
        // The agent used a tool in turns without text.
        turns: found.transcript.flatMap(({ role, message }) =>
          message ? [{ role, text: message }] : [],
        ),
        summary: analysis?.transcript_summary ?? null,
        findings: Object.fromEntries(
          Object.entries(analysis?.data_collection_results ?? {}).map(([name, { value }]) => [
            name,
            value,
          ]),
        ),
        hasSound: found.has_audio,
      };
    },
    /**
     * Registers a call like the function at Twilio does, and deletes it again. Only this shows whether ElevenLabs
     * accepts calls of the agent. Without credit, it refuses calls and nothing else.
     */
    async tryCall(agentId: string, ownNumber: string, variables: string[]): Promise<void> {
      const reply = await request(`${ROOT}/twilio/register-call`, {
        isRepeatable: true,
        body: {
          agent_id: agentId,
          from_number: ownNumber,
          to_number: ownNumber,
          direction: "outbound",
          conversation_initiation_client_data: {
            dynamic_variables: Object.fromEntries(variables.map((name) => [name, "none"])),
          },
        },
      });
      const id = /name="conversation_id" value="([^"]+)"/.exec(await reply.text())?.[1];
      // The call costs nothing even if it isn't deleted.
      if (id) await this.removeConversation(id).catch(() => {});
    },
    async removeConversation(id: string): Promise<void> {
      await request(`${ROOT}/conversations/${id}`, { method: "DELETE" });
    },
    sound: async (id: string): Promise<Uint8Array> =>
      (await request(`${ROOT}/conversations/${id}/audio`)).bytes(),
  };
}

/** The audio format of telephones (μ-law). */
const PHONE_AUDIO_FORMAT = "ulaw_8000";

const settingsOf = ({ prompt, firstMessage, zone, longestSeconds, findings }: AgentSetup) => ({
  conversation_config: {
    asr: { user_input_audio_format: PHONE_AUDIO_FORMAT },
    tts: { agent_output_audio_format: PHONE_AUDIO_FORMAT },
    conversation: { max_duration_seconds: longestSeconds },
    agent: {
      first_message: firstMessage,
      prompt: {
        prompt,
        timezone: zone,
        built_in_tools: {
          end_call: { name: "end_call", params: { system_tool_type: "end_call" } },
        },
      },
    },
  },
  platform_settings: { data_collection: findings },
});
