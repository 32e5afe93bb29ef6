import { expect, test } from "vitest";
import { pageOffsetAfterRestore } from "./deleted-rows.ts";
import { restoreResultMessage } from "./restore-result.ts";

const NO_ROWS = { imported: 0, skipped: 0, failed: 0, errors: [], kept_tables: [] };

test.each([
  [{ imported: 1 }, { message: "Restored 1 row.", isError: false }],
  [
    { imported: 1234, skipped: 5, kept_tables: ["sms_messages", "notes"] },
    {
      message: "Restored 1,234 rows (5 already there or empty).",
      isError: false,
      keptNote:
        "Not replaced, because the backup does not hold them in full: sms messages, notes. " +
        "What was there is still there.",
    },
  ],
  [
    { recording_off: true },
    {
      message: "Restored 0 rows.",
      isError: false,
      recordingNote: expect.stringMatching(/^Calls were recorded before/),
    },
  ],
  [
    { failed: 2, errors: [{ table: "custom_field_values", rows: 2, error: "no field" }] },
    {
      message: "Restored 0 rows. 2 rows could not be restored - custom field values (2): no field.",
      isError: true,
    },
  ],
])("the message about the restore %j", (result, expected) => {
  expect(restoreResultMessage({ ...NO_ROWS, ...result })).toEqual(expected);
});

test.each([
  [100, 150, 50, 0],
  [100, 150, 10, 100],
  [0, 1, 1, 0],
])(
  "after a restore, an empty page is replaced by the previous one (offset %i of %i, %i restored)",
  (offset, total, restored, next) => {
    expect(pageOffsetAfterRestore(offset, total, restored)).toBe(next);
  },
);
