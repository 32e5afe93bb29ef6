/** Inbound webhooks: links to which others post, each with a mapping that says what to do with a post. */
import { randomBytes } from "node:crypto";
import { isIP } from "node:net";
import { z } from "zod";
import type { InboundMapping, InboundWebhook } from "../../../domain/api/connections.ts";
import { INBOUND_WEBHOOK_ACTIONS } from "../../../domain/events.ts";
import { EMPTY_MAPPING } from "../../../domain/workflows/mapping.ts";
import { newKey, privateToken } from "../../core/guests/private-links.ts";
import { line, name, text } from "../../core/http/read.ts";
import { assertNoConflict } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { insert, type Tx, update } from "../../core/store/account.ts";
import { hashToken } from "../../core/store/secrets.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf } from "../../core/store/times.ts";

const MAX_LINKS = 20;
const MAX_ACTIONS = 20;
const MAX_FIELDS = 100;
const INHERITED = /(^|[.[])__proto__($|[.[\]=])/;

const safePath = (longest: number) =>
  text(longest).refine((name) => !INHERITED.test(name), {
    error: ({ input }) => `can't use "${input}": no sender's own fields are called that`,
  });
const hasFewFields = (values: object) => Object.keys(values).length <= MAX_FIELDS;
const TOO_MANY_FIELDS = `are more than ${MAX_FIELDS}`;
const mapping = z.object({
  actions: z
    .array(
      z.object({
        event: z.enum(INBOUND_WEBHOOK_ACTIONS, "is no action that there is"),
        fields: z
          .record(safePath(200), safePath(500))
          .refine(hasFewFields, TOO_MANY_FIELDS)
          .default({}),
        static: z.record(safePath(200), z.json()).refine(hasFewFields, TOO_MANY_FIELDS).default({}),
      }),
    )
    .min(1, "are missing: add at least one")
    .max(MAX_ACTIONS, `are more than ${MAX_ACTIONS}`),
});

const range = text(50).refine((typed) => {
  const [address = "", bits = "0", ...more] = typed.split("/");
  const most = { 4: 32, 6: 128 }[isIP(address)] ?? -1;
  return more.length === 0 && /^\d+$/.test(bits) && Number(bits) <= most;
}, "is neither an address nor a range such as 203.0.113.0/24");

const fields = z.object({
  name: name(),
  description: line(),
  mapping_mode: z.enum(["native", "mapped"]),
  mapping: mapping.optional(),
  allowed_ips: z.array(range).max(100).optional(),
});
export const newLink = fields.extend({ enable_signing: z.boolean().default(false) });
export const linkChanges = fields.partial().extend({ is_active: z.boolean().optional() });

type Changes = z.output<typeof linkChanges>;

export interface Link {
  id: string;
  name: string;
  description: string | null;
  mapping_mode: "native" | "mapped";
  mapping_json: string | null;
  key_hash: string;
  signing_secret: Uint8Array | null;
  allowed_ips: string;
  is_active: number;
  consecutive_failures: number;
  /** The posts in a row that weren't taken, whoever's fault it was. */
  turned_away: number;
  last_received_at: string | null;
}

const LIVING = "FROM inbound_webhooks WHERE deleted_at IS NULL";

export const listLinks = (db: Db): InboundWebhook[] =>
  db.all<Link>(`SELECT * ${LIVING} ORDER BY created_at DESC, id DESC`).map(toInboundWebhook);

export function linkById(db: Db, id: string): Link {
  const link = db.get<Link>(`SELECT * ${LIVING} AND id = ?`, id);
  if (!link) throw refuse("NOT_FOUND", "This inbound webhook is no longer there.");
  return link;
}

export const findLink = (db: Db, key: string): Link | undefined =>
  db.get(`SELECT * ${LIVING} AND key_hash = ?`, hashToken(key));

export const mappingOf = ({ mapping_json }: Link): InboundMapping | null =>
  mapping_json === null ? null : JSON.parse(mapping_json);

export const toInboundWebhook = (link: Link): InboundWebhook => ({
  id: link.id,
  name: link.name,
  description: link.description,
  mapping_mode: link.mapping_mode,
  mapping_json: mappingOf(link),
  is_active: link.is_active === 1,
  has_signing_secret: link.signing_secret !== null,
  consecutive_failures: link.consecutive_failures,
  last_received_at: secondsOf(link.last_received_at),
});

interface CreatedLink {
  id: string;
  url: string;
}

/** Returns the address and the secret, which are never shown again. */
export function createLink(
  service: Service,
  tx: Tx,
  { mapping, enable_signing, allowed_ips = [], ...words }: z.output<typeof newLink>,
): CreatedLink & { signing_secret: string | null } {
  const { count } = tx.get<{ count: number }>(`SELECT count(*) AS count ${LIVING}`) ?? {
    count: 0,
  };
  if (count >= MAX_LINKS) {
    throw refuse(
      "CONFLICT",
      `An account can have ${MAX_LINKS} inbound webhooks. Delete one first.`,
    );
  }
  assertHasMapping(words.mapping_mode, mapping);
  const key = newKey();
  const signing_secret = enable_signing ? makeSecret() : null;
  const id = insert(tx, "inbound_webhooks", {
    ...words,
    mapping_json: mapping && JSON.stringify(mapping),
    allowed_ips: JSON.stringify(allowed_ips),
    key_hash: hashToken(key),
    signing_secret: signing_secret && service.secrets.seal(signing_secret, tx.userId),
  });
  return { id, url: addressOf(service, tx, key), signing_secret };
}

export function updateLink(
  tx: Tx,
  id: string,
  { before: startValues, ...changes }: Changes & { before?: Changes },
): void {
  const before = linkById(tx, id);
  const { mapping_json, ...stored } = toInboundWebhook(before);
  // The editor begins with these values.
  const shown = { ...stored, mapping: mapping_json ?? EMPTY_MAPPING };
  assertNoConflict(shown, changes, startValues);
  const { mapping, allowed_ips, is_active, ...words } = changes;
  assertHasMapping(words.mapping_mode ?? before.mapping_mode, mapping ?? mappingOf(before));
  update(tx, "inbound_webhooks", id, {
    ...words,
    ...(mapping && { mapping_json: JSON.stringify(mapping) }),
    ...(allowed_ips && { allowed_ips: JSON.stringify(allowed_ips) }),
    ...(is_active !== undefined && { is_active: Number(is_active) }),
    ...(is_active && { consecutive_failures: 0 }),
    // Home names the webhook again if its next posts are turned away, too.
    turned_away: 0,
  });
}

function assertHasMapping(mode: Link["mapping_mode"], mapping: InboundMapping | null | undefined) {
  if (mode === "mapped" && !mapping) {
    throw refuse("INVALID_BODY", "Mapped mode needs at least one action.");
  }
}

export function renewAddress(service: Service, tx: Tx, id: string): string {
  linkById(tx, id);
  const key = newKey();
  update(tx, "inbound_webhooks", id, { key_hash: hashToken(key) });
  return addressOf(service, tx, key);
}

export function renewSecret(service: Service, tx: Tx, id: string): string {
  linkById(tx, id);
  const secret = makeSecret();
  update(tx, "inbound_webhooks", id, { signing_secret: service.secrets.seal(secret, tx.userId) });
  return secret;
}

const makeSecret = () => `insec_${randomBytes(24).toString("base64url")}`;

const addressOf = (service: Service, { userId }: Tx, key: string): string =>
  `${service.publicUrl}/hooks/${privateToken(service, "inbound webhook", userId, key)}`;
