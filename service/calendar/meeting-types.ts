/** Meeting types: what people can book, each at a public address. */
import type { MeetingType, MeetingTypeFields } from "../../domain/api/calendar.ts";
import { createsLink } from "../../domain/meetings.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { mergeWithStored } from "../core/records/changes.ts";
import { checkLinks } from "../core/records/links.ts";
import { renameUses } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db, Value } from "../core/store/sqlite.ts";
import type { NewMeetingType } from "./fields.ts";
import { updateBookedLocations } from "./places.ts";
import { updateBookedTitles } from "./titles.ts";

const DEFAULTS = {
  duration_min: 30,
  buffer_min: 0,
  min_notice_hours: 2,
  max_advance_days: 60,
  location_type: "video",
  reminder_sms_hours: [24, 1],
  intake_questions: [],
} satisfies MeetingTypeFields;

const JSON_COLUMNS = ["availability", "reminder_sms_hours", "intake_questions"] as const;

type Row = Omit<MeetingType, (typeof JSON_COLUMNS)[number]> &
  Record<(typeof JSON_COLUMNS)[number], string>;

const COLUMNS = columnList<Row>(
  columnsOf("meeting_types", [
    "id",
    "name",
    "slug",
    "description",
    "duration_min",
    "buffer_min",
    "min_notice_hours",
    "max_advance_days",
    "availability",
    "location_type",
    "location",
    "reminder_sms_hours",
    "status_id",
    "intake_questions",
    "is_active",
    "imported_from",
  ]),
);

export function meetingTypes(db: Db): MeetingType[] {
  return db
    .all<Row>(
      `SELECT ${COLUMNS} FROM meeting_types WHERE deleted_at IS NULL ORDER BY created_at, id`,
    )
    .map(toMeetingType);
}

export function meetingTypeById(db: Db, id: string): MeetingType {
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM meeting_types WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!row) throw refuse("NOT_FOUND", "This meeting type is no longer there.");
  return toMeetingType(row);
}

/** Returns the type that can be booked at this address. Its former addresses stay valid. */
export function openMeetingType(db: Db, slug: string): MeetingType | undefined {
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM meeting_types WHERE is_active = 1 AND deleted_at IS NULL
       AND ?1 IN (SELECT slug UNION ALL SELECT value FROM json_each(former_slugs))
     ORDER BY slug = ?1 DESC LIMIT 1`,
    slug.toLowerCase(),
  );
  return row && toMeetingType(row);
}

export function createMeetingType(
  tx: Tx,
  fields: NewMeetingType & { imported_from?: string },
): MeetingType {
  const given = { ...DEFAULTS, ...fields };
  checkLinks(tx, { status_id: given.status_id });
  return meetingTypeById(tx, insert(tx, "meeting_types", checkedColumns(tx, given)));
}

export function updateMeetingType(
  tx: Tx,
  id: string,
  body: MeetingTypeFields & { before?: MeetingTypeFields },
): MeetingType {
  const before = meetingTypeById(tx, id);
  const patch = mergeWithStored({ ...before, is_active: before.is_active === 1 }, body);
  if (patch.status_id !== before.status_id) checkLinks(tx, { status_id: patch.status_id });
  const { is_active: _is, imported_from: _from, ...fields } = before;
  // Whoever turns it on has reviewed it, so it no longer counts as imported.
  const source = patch.is_active ? { imported_from: null } : {};
  if (patch.slug && patch.slug !== before.slug) {
    tx.run(
      "UPDATE meeting_types SET former_slugs = json_insert(former_slugs, '$[#]', slug) WHERE id = ?",
      id,
    );
  }
  if (patch.name) renameUses(tx, "meeting_types", id, patch.name);
  update(tx, "meeting_types", id, {
    ...checkedColumns(tx, { ...fields, ...patch }, id),
    ...source,
  });
  const after = meetingTypeById(tx, id);
  updateBookedTitles(tx, before, after);
  updateBookedLocations(tx, before, after);
  return after;
}

/** Meetings that were booked stay, and keep the name of the type. */
export function deleteMeetingType(tx: Tx, id: string): void {
  tx.run(
    `UPDATE bookings SET booked_as = (SELECT name FROM meeting_types WHERE id = meeting_type_id)
     WHERE meeting_type_id = ?`,
    id,
  );
  softDelete(tx, "meeting_types", id);
}

function checkedColumns(
  tx: Tx,
  { id: _, ...fields }: MeetingTypeFields & { id?: string },
  own = "",
): Record<string, Value> {
  const taken = tx.get(
    "SELECT id FROM meeting_types WHERE slug = ? AND id <> ? AND deleted_at IS NULL",
    fields.slug,
    own,
  );
  if (taken) {
    throw refuse("CONFLICT", `Another meeting type has the URL slug "${fields.slug}" already.`);
  }
  const { availability: _a, reminder_sms_hours: _r, intake_questions: _q, ...plain } = fields;
  return {
    ...plain,
    location: createsLink(fields.location_type ?? null) ? null : fields.location,
    ...Object.fromEntries(JSON_COLUMNS.map((name) => [name, JSON.stringify(fields[name])])),
  };
}

function toMeetingType(row: Row): MeetingType {
  const parsed = JSON_COLUMNS.map((name) => [name, JSON.parse(row[name])]);
  return { ...row, ...Object.fromEntries(parsed) };
}
