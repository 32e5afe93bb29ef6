/**
 * Finds out which messages of a campaign have to wait: texts while Twilio refuses them, emails while Resend does, and
 * others until new replies and opt-outs were fetched. The rest of a series goes on meanwhile.
 */
import { publicAddress } from "../../core/http/public-address.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { mainAccount } from "../../phone/connection.ts";
import { assertRepliesFetched, type Source } from "../../sending/replies-fetched.ts";
import type { SentCampaign } from "../campaigns.ts";
import { type Recipient, recipientById } from "./recipients.ts";
import { nextStep, type Step, stepsOf } from "./steps.ts";

interface Obstacle {
  refusal: Refusal;
  /**
   * When the mailbox or Twilio could first not be read. Somebody who became a contact later can't have answered there before,
   * so their first message doesn't wait.
   */
  since?: string;
}

export interface Obstacles {
  /** Set while a text of the campaign waits for Twilio. */
  texts?: Refusal;
  /** By the ids of the steps. */
  steps: Map<string, Obstacle>;
}

export const NO_OBSTACLES: Obstacles = { steps: new Map() };

export async function findObstacles(
  service: Service,
  account: Account,
  campaign: SentCampaign,
): Promise<Obstacles> {
  const steps = stepsOf(campaign);
  const sources = new Map(steps.map((step) => [step.id, sourcesOfReplies(service, steps, step)]));
  const unread = new Map<Source, Obstacle>();
  for (const source of new Set([...sources.values()].flat())) {
    const obstacle = await whyUnread(account, campaign, source);
    if (obstacle) unread.set(source, obstacle);
  }
  const texts = whyTextsWait(account, campaign.id);
  const obstacles = new Map<string, Obstacle>();
  for (const { id, channel } of steps) {
    const [latest] = (sources.get(id) ?? [])
      .flatMap((source) => unread.get(source) ?? [])
      .sort((a, b) => (b.since ?? "").localeCompare(a.since ?? ""));
    const obstacle = channel === "sms" && texts ? { refusal: texts } : latest;
    if (obstacle) obstacles.set(id, obstacle);
  }
  return { texts, steps: obstacles };
}

/** Call this while Resend takes no emails. */
export function holdUpEmails(
  { texts, steps }: Obstacles,
  campaign: SentCampaign,
  refusal: Refusal,
): Obstacles {
  const emails = stepsOf(campaign).filter(({ channel }) => channel === "email");
  return {
    texts,
    steps: new Map([...steps, ...emails.map(({ id }) => [id, { refusal }] as const)]),
  };
}

/** Returns why a message has to wait for now. */
export function whyHeldUp(
  { steps }: Obstacles,
  { id, index }: Step,
  contact: { created_at: string } | undefined,
): Refusal | undefined {
  const { refusal, since } = steps.get(id) ?? {};
  const isNewcomer = index === 0 && since && contact && contact.created_at > since;
  return isNewcomer ? undefined : refusal;
}

/**
 * Returns where new messages must be fetched before this step. Contacts who replied may be skipped, and those who opted out
 * must be. If the service has no public address, people unsubscribe by email.
 */
function sourcesOfReplies(service: Service, steps: Step[], { channel, skip }: Step): Source[] {
  const countsReplies = skip.reply || skip.status;
  const hasEmails = steps.some((step) => step.channel === "email");
  const needsEmails = countsReplies || (hasEmails && !publicAddress(service));
  return [
    ...(countsReplies || channel === "sms" ? (["text"] as const) : []),
    ...(needsEmails ? (["email"] as const) : []),
  ];
}

async function whyUnread(
  account: Account,
  { is_confirmed }: SentCampaign,
  source: Source,
): Promise<Obstacle | undefined> {
  try {
    await assertRepliesFetched(account, is_confirmed ? "half an hour" : "a day", [source]);
    return undefined;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { code, message, details } = error;
    const problem = source === "text" ? mainAccount(account)?.problem : undefined;
    const { since } = details as { since?: string };
    return { refusal: refuse(code, problem ?? message, details), since };
  }
}

/** Returns why Twilio doesn't accept the campaign's texts at present, if one is waiting for it. Others may wait for a mailbox. */
function whyTextsWait(db: Db, id: string): Refusal | undefined {
  const waits = db.get(
    `SELECT 1 FROM campaign_messages m JOIN jobs j ON j.kind = 'texts.send' AND j.key = m.text_id
     WHERE m.campaign_id = ? AND m.sent_at IS NULL AND j.party NOT LIKE 'email.%' AND j.state = 'waiting' LIMIT 1`,
    id,
  );
  const problem = mainAccount(db)?.problem ?? "Twilio can't be reached.";
  return waits && refuse("CONFLICT", problem, { unreached: "Twilio" });
}

/** Returns due recipients whose next message needn't wait, or is left out because they have no number for texts. */
export function recipientsNotHeldUp(
  tx: Tx,
  campaign: SentCampaign,
  { steps: obstacles }: Obstacles,
  limit: number,
): Recipient[] {
  const steps = stepsOf(campaign);
  const due = "campaign_id = ?1 AND due_at <= ?2 AND deleted_at IS NULL";
  const heldUp = tx
    .all<{ done: string }>(
      `SELECT DISTINCT done FROM campaign_recipients WHERE ${due}`,
      campaign.id,
      tx.now,
    )
    .flatMap(({ done }) => {
      const step = nextStep(steps, JSON.parse(done));
      const obstacle = step && obstacles.get(step.id);
      return obstacle ? [{ done, step, since: obstacle.since }] : [];
    });
  const doneBy = (list: typeof heldUp) => JSON.stringify(list.map(({ done }) => done));
  const first = heldUp.filter(({ step, since }) => step.index === 0 && since);
  const contacts = "SELECT id FROM contacts WHERE user_id = ?3 AND deleted_at IS NULL";
  return tx
    .all<{ id: string }>(
      `SELECT id FROM campaign_recipients WHERE ${due} AND (
         done NOT IN (SELECT value FROM json_each(?4))
         OR done IN (SELECT value FROM json_each(?5)) AND contact_id IN (${contacts} AND created_at > ?6)
         OR done IN (SELECT value FROM json_each(?7)) AND contact_id IN (
           ${contacts} AND coalesce(phone, '') = '' AND coalesce(phone_secondary, '') = ''))
       ORDER BY due_at, rowid LIMIT ?8`,
      campaign.id,
      tx.now,
      tx.userId,
      doneBy(heldUp),
      doneBy(first),
      first[0]?.since ?? null,
      doneBy(heldUp.filter(({ step }) => step.channel === "sms")),
      BigInt(limit),
    )
    .flatMap(({ id }) => recipientById(tx, id) ?? []);
}
