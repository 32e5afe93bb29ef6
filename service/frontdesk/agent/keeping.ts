/** Keeps the agent at ElevenLabs up to date with what the user says of the business. */
import { createHash } from "node:crypto";
import { businessOf } from "../../billing/settings.ts";
import type { Leave } from "../../ground/area.ts";
import { elevenLabsOf, isGone } from "../../ground/providers/elevenlabs.ts";
import { type AgentSetup, agentsOf } from "../../ground/providers/elevenlabs-agents.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { type Account, insert, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";
import { numbersOf } from "../../phone/numbers.ts";
import { savedBrief } from "../brief/brief.ts";
import { briefTemplate } from "../brief/template.ts";
import { hasAskedForConversations } from "../calls/asking.ts";
import { isOwnerReached } from "../calls/urgent.ts";
import { playbooksOf, savedConfig } from "../scripts/stored.ts";
import {
  connectedElevenLabs,
  elevenLabsFor,
  noteAnswer,
  storedAgent,
  tellAgent,
} from "./account.ts";
import { CALL_VARIABLES, FINDINGS, promptOf, type Script } from "./prompt.ts";

const LONGEST_CALL = 600;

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
    longestSeconds: config?.max_call_duration_sec ?? LONGEST_CALL,
    findings: FINDINGS,
  };
}

function scriptsOf(db: Db): Script[] {
  const config = savedConfig(db);
  const own = playbooksOf(db)
    .filter(({ content }) => content.enabled)
    .map(({ key, content }) => ({
      ...content.config,
      key,
      goal: content.call_goal ?? content.purpose ?? content.name,
      disclosure: content.ai_disclosure_enabled ? content.ai_disclosure_text : null,
    }));
  return config ? [{ ...config, key: "usual", goal: "" }, ...own] : own;
}

/** By this name she is found again when the account has come from another computer. */
const nameOf = ({ id }: Account) => `Ilvy, Halvery ${id.slice(0, 8)}`;

/** Returns the id of the account's agent at ElevenLabs, which is made where there is none. */
async function findOrAdd(
  agents: ReturnType<typeof agentsOf>,
  account: Account,
  setup: AgentSetup,
): Promise<string> {
  const known = await agents.find(nameOf(account));
  if (known) await agents.change(known, setup);
  return known ?? (await agents.add(nameOf(account), setup));
}

/** Refuses a key that can't do what is needed, and then changes nothing. */
export async function connectAgent(service: Service, account: Account, key: string): Promise<void> {
  const agents = agentsOf(elevenLabsOf(service.env, key));
  const setup = setupOf(service, account);
  const agent_id = await findOrAdd(agents, account, setup);
  if (storedAgent(account)?.agent_id !== agent_id) await removeAgent(service, account);
  await writeUnlocked(account, (tx) => {
    tx.run("DELETE FROM agent_accounts");
    const api_key = service.secrets.seal(key, tx.userId);
    insert(tx, "agent_accounts", { api_key, agent_id, told: inShort(setup) });
    tellAgent(tx);
  });
}

/** Takes her out of the user's ElevenLabs account. */
export async function removeAgent(service: Service, account: Account): Promise<void> {
  await silence(service, account);
  await writeUnlocked(account, (tx) => tx.run("DELETE FROM agent_accounts"));
}

export const leavingElevenLabs: Leave = {
  async run(service, account) {
    await removeAgent(service, account);
    return null;
  },
  needs: ["agent_accounts"],
  byHand: (account) => `At ElevenLabs, delete the agent “${nameOf(account)}”.`,
};

/**
 * Whoever still has calls answered by her gets no answer. She is made anew for those who know of it. Answers false where the
 * user has to delete her, since the key can't be read any more.
 */
export async function replaceAgent(service: Service, account: Account): Promise<boolean> {
  if (storedAgent(account) && !connectedElevenLabs(service, account)) return false;
  await silence(service, account);
  await writeUnlocked(account, (tx) => {
    tx.run("UPDATE agent_accounts SET told = NULL");
    tellAgent(tx);
  });
  return true;
}

/** Fails while ElevenLabs can't be reached: she would go on answering, at the user's cost. */
async function silence(service: Service, account: Account): Promise<void> {
  const agent = storedAgent(account);
  const elevenLabs = connectedElevenLabs(service, account);
  if (!agent || !elevenLabs) return;
  // Her last talks would else never be heard of.
  await hasAskedForConversations(service, account);
  try {
    await agentsOf(elevenLabs).remove(agent.agent_id);
  } catch (error) {
    // By a key that is refused she doesn't answer either.
    if (!(error instanceof Refusal) || error.code !== "ELEVENLABS_REFUSED") throw error;
  }
}

/** Nothing is asked of ElevenLabs while nothing has changed. */
export async function keepAgent(service: Service, account: Account): Promise<void> {
  const agent = storedAgent(account);
  const elevenLabs = connectedElevenLabs(service, account);
  if (!agent || !elevenLabs) return;
  const setup = setupOf(service, account);
  const told = inShort(setup);
  if (agent.told === told) return;
  try {
    await agentsOf(elevenLabs).change(agent.agent_id, setup);
    account.write((tx) => update(tx, "agent_accounts", agent.id, { told }));
  } catch (error) {
    if (!isGone(error)) throw error;
    await bringBack(service, account);
  }
}

/** Makes her anew after somebody has deleted her at ElevenLabs. */
async function bringBack(service: Service, account: Account): Promise<void> {
  // Her last talks are listed under her former id only.
  await hasAskedForConversations(service, account);
  const setup = setupOf(service, account);
  const agent_id = await findOrAdd(agentsOf(elevenLabsFor(service, account)), account, setup);
  await writeUnlocked(account, (tx) => {
    tx.run("UPDATE agent_accounts SET agent_id = ?, told = ?", agent_id, inShort(setup));
    updateAnsweringSoon(tx);
  });
}

/**
 * Throws while ElevenLabs takes no calls of hers, as without credit. To be asked before a customer's phone rings. The refusal
 * names ElevenLabs as unreached, so that jobs wait until it takes one again.
 */
export async function assertCanTalk(service: Service, account: Account): Promise<void> {
  const agents = agentsOf(elevenLabsFor(service, account));
  const ownNumber = numbersOf(account)[0]?.phone_number ?? "";
  const tryCall = () =>
    agents.tryCall(storedAgent(account)?.agent_id ?? "", ownNumber, CALL_VARIABLES);
  try {
    await keepAgent(service, account);
    await tryCall().catch(async (error) => {
      if (!isGone(error)) throw error;
      await bringBack(service, account);
      await tryCall();
    });
    noteAnswer(account);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    noteAnswer(account, error);
    // Too many calls at a time are no limit of ours.
    const code = error.code === "RATE_LIMITED" ? "ELEVENLABS_FAILED" : error.code;
    throw refuse(code, error.message, { ...error.details, unreached: "ElevenLabs" });
  }
}

const inShort = (setup: AgentSetup) =>
  createHash("sha256").update(JSON.stringify(setup)).digest("hex").slice(0, 16);
