/** Creates, updates and deletes the agent at ElevenLabs. */
import { createHash } from "node:crypto";
import { businessOf } from "../../billing/settings.ts";
import type { AccountCleanup } from "../../core/area.ts";
import { elevenLabsOf, isGone } from "../../core/providers/elevenlabs.ts";
import { type AgentSetup, agentsOf } from "../../core/providers/elevenlabs-agents.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { type Account, insert, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";
import { numbersOf } from "../../phone/numbers.ts";
import { savedBrief } from "../brief/brief.ts";
import { briefTemplate } from "../brief/template.ts";
import { tryFetchConversations } from "../calls/fetch-conversations.ts";
import { isOwnerReached } from "../calls/urgent.ts";
import { playbooksOf, savedConfig } from "../scripts/stored.ts";
import {
  connectedElevenLabs,
  elevenLabsFor,
  storeAgentProblem,
  storedAgent,
  updateAgentSoon,
} from "./account.ts";
import { CALL_VARIABLES, FINDINGS, promptOf, type Script } from "./prompt.ts";

const MAX_CALL_SECONDS = 600;

function setupOf(service: Service, db: Db): AgentSetup {
  const brief = savedBrief(db) ?? briefTemplate(db).brief;
  const config = savedConfig(db);
  return {
    prompt: promptOf({
      brief,
      business: businessOf(db),
      isOwnerReached: isOwnerReached(service, db),
      scripts: scriptsOf(db),
    }),
    firstMessage: "{{greeting}}",
    zone: accountZone(db),
    longestSeconds: config?.max_call_duration_sec ?? MAX_CALL_SECONDS,
    findings: FINDINGS,
  };
}

function scriptsOf(db: Db): Script[] {
  const config = savedConfig(db);
  const playbookScripts = playbooksOf(db)
    .filter(({ content }) => content.enabled)
    .map(({ key, content }) => ({
      ...content.config,
      key,
      goal: content.call_goal ?? content.purpose ?? content.name,
      disclosure: content.ai_disclosure_enabled ? content.ai_disclosure_text : null,
    }));
  return config ? [{ ...config, key: "usual", goal: "" }, ...playbookScripts] : playbookScripts;
}

/** The agent is found by this name if the account comes from another computer. */
const nameOf = ({ id }: Account) => `Ilvy, Halvery ${id.slice(0, 8)}`;

async function findOrAdd(
  agents: ReturnType<typeof agentsOf>,
  account: Account,
  setup: AgentSetup,
): Promise<string> {
  const existingId = await agents.find(nameOf(account));
  if (existingId) await agents.change(existingId, setup);
  return existingId ?? (await agents.add(nameOf(account), setup));
}

/** Throws if the key lacks a permission, and then changes nothing. */
export async function connectAgent(service: Service, account: Account, key: string): Promise<void> {
  const agents = agentsOf(elevenLabsOf(service.env, key));
  const setup = setupOf(service, account);
  const agent_id = await findOrAdd(agents, account, setup);
  if (storedAgent(account)?.agent_id !== agent_id) await removeAgent(service, account);
  await writeWhenFree(account, (tx) => {
    tx.run("DELETE FROM agent_accounts");
    const api_key = service.secrets.seal(key, tx.userId);
    insert(tx, "agent_accounts", { api_key, agent_id, told: hashOf(setup) });
    updateAgentSoon(tx);
  });
}

export async function removeAgent(service: Service, account: Account): Promise<void> {
  await deleteAgent(service, account);
  await writeWhenFree(account, (tx) => tx.run("DELETE FROM agent_accounts"));
}

export const elevenLabsCleanup: AccountCleanup = {
  async run(service, account) {
    await removeAgent(service, account);
    return null;
  },
  needs: ["agent_accounts"],
  byHand: (account) => `At ElevenLabs, delete the agent “${nameOf(account)}”.`,
};

/**
 * Deletes the agent, so that no function that still uses it gets an answer, and creates a new one soon. Returns false
 * if the key can't be read, so that only the user can delete the agent.
 */
export async function replaceAgent(service: Service, account: Account): Promise<boolean> {
  if (storedAgent(account) && !connectedElevenLabs(service, account)) return false;
  await deleteAgent(service, account);
  await writeWhenFree(account, (tx) => {
    tx.run("UPDATE agent_accounts SET told = NULL");
    updateAgentSoon(tx);
  });
  return true;
}

/** Throws while ElevenLabs can't be reached, because the agent would go on answering at the user's cost. */
async function deleteAgent(service: Service, account: Account): Promise<void> {
  const agent = storedAgent(account);
  const elevenLabs = connectedElevenLabs(service, account);
  if (!agent || !elevenLabs) return;
  // Otherwise the last conversations would be lost.
  await tryFetchConversations(service, account);
  try {
    await agentsOf(elevenLabs).remove(agent.agent_id);
  } catch (error) {
    // With a refused key, the agent doesn't answer either.
    if (!(error instanceof Refusal) || error.code !== "ELEVENLABS_REFUSED") throw error;
  }
}

export async function updateAgent(service: Service, account: Account): Promise<void> {
  const agent = storedAgent(account);
  const elevenLabs = connectedElevenLabs(service, account);
  if (!agent || !elevenLabs) return;
  const setup = setupOf(service, account);
  const told = hashOf(setup);
  if (agent.told === told) return;
  try {
    await agentsOf(elevenLabs).change(agent.agent_id, setup);
    account.write((tx) => update(tx, "agent_accounts", agent.id, { told }));
  } catch (error) {
    if (!isGone(error)) throw error;
    await recreateAgent(service, account);
  }
}

/** Creates the agent again after somebody has deleted it at ElevenLabs. */
async function recreateAgent(service: Service, account: Account): Promise<void> {
  // The last conversations are listed only under the former id.
  await tryFetchConversations(service, account);
  const setup = setupOf(service, account);
  const agent_id = await findOrAdd(agentsOf(elevenLabsFor(service, account)), account, setup);
  await writeWhenFree(account, (tx) => {
    tx.run("UPDATE agent_accounts SET agent_id = ?, told = ?", agent_id, hashOf(setup));
    updateAnsweringSoon(tx);
  });
}

/**
 * Throws while ElevenLabs takes no calls, as without credit. Call this before a customer's phone rings. Jobs wait until
 * it takes calls again.
 */
export async function assertCanTalk(service: Service, account: Account): Promise<void> {
  const agents = agentsOf(elevenLabsFor(service, account));
  const ownNumber = numbersOf(account)[0]?.phone_number ?? "";
  const tryCall = () =>
    agents.tryCall(storedAgent(account)?.agent_id ?? "", ownNumber, CALL_VARIABLES);
  try {
    await updateAgent(service, account);
    await tryCall().catch(async (error) => {
      if (!isGone(error)) throw error;
      await recreateAgent(service, account);
      await tryCall();
    });
    storeAgentProblem(account);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    storeAgentProblem(account, error);
    // This is ElevenLabs' limit for calls at the same time, not one of this service.
    const code = error.code === "RATE_LIMITED" ? "ELEVENLABS_FAILED" : error.code;
    throw refuse(code, error.message, { ...error.details, unreached: "ElevenLabs" });
  }
}

const hashOf = (setup: AgentSetup) =>
  createHash("sha256").update(JSON.stringify(setup)).digest("hex").slice(0, 16);
