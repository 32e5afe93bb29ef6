import { expect, test } from "vitest";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { TimeEntry, TimeLine } from "../../../domain/api/time.ts";
import { billingAccount, line } from "../testing.ts";

async function accountWithTime(currency = "USD") {
  const billing = await billingAccount();
  const { call, contact } = billing;
  const log = async (duration: string, rate: string | null = "80") => {
    const fields = { contact_id: contact, duration, rate, description: "Sanding" };
    return (await call<{ entry: TimeEntry }>("POST", "/time-entries", fields)).body.entry;
  };
  const entries = async (query = "") =>
    (await call<{ entries: TimeEntry[] }>("GET", `/time-entries?${query}`)).body.entries;
  const linesOf = async (...entries: TimeEntry[]) =>
    (
      await call<{ lines: TimeLine[] }>("POST", "/time-entries/lines", {
        entry_ids: entries.map(({ id }) => id),
        currency,
      })
    ).body.lines;
  return { ...billing, log, entries, linesOf };
}

test("time entries stay on a draft until it is deleted, and on an issued invoice for good", async () => {
  const { call, payload, log, entries, linesOf, invoice } = await accountWithTime();
  const [one, two] = [await log("1:30"), await log("45m")];
  const lines = (await linesOf(one, two)).map((timeLine) => line({ ...timeLine }));
  const create = async () =>
    (await call<{ invoice: Invoice }>("POST", "/invoices", payload({ lines }))).body.invoice;
  const draft = await create();
  expect(draft.total.display).toBe("180.00");
  expect(await entries("status=unbilled")).toEqual([]);
  const twice = await call(
    "PATCH",
    `/invoices/${draft.id}`,
    payload({ lines: [...lines, lines[0]] }),
  );
  expect(twice.body).toMatchObject({ message: expect.stringContaining("gone: “Sanding”. Take") });
  // Neither another invoice nor a change of the entry takes it off.
  const refused = await call("POST", "/invoices", payload({ lines }));
  expect(refused).toMatchObject({
    status: 409,
    body: { message: expect.stringContaining("“Sanding” and 1 more") },
  });
  expect((await call("PATCH", `/time-entries/${one.id}`, { duration: "9h" })).status).toBe(409);
  expect((await call("DELETE", `/time-entries/${one.id}`)).status).toBe(409);

  // Taking the entry off the draft also removes its line.
  for (let time = 0; time < 2; time++) await call("POST", `/time-entries/${two.id}/unbill`, {});
  expect((await invoice(draft.id)).total.display).toBe("120.00");
  expect((await entries("status=unbilled")).map(({ id }) => id)).toEqual([two.id]);
  const bill = { invoice_id: draft.id, entry_ids: [one.id, two.id] };
  for (let time = 0; time < 2; time++) await call("POST", "/time-entries/bill", bill);
  expect((await invoice(draft.id)).total.display).toBe("180.00");

  await call("DELETE", `/invoices/${draft.id}`);
  expect(await entries("status=unbilled")).toHaveLength(2);
  const { id } = await create();
  await call("POST", `/invoices/${id}/issue`);
  expect((await call("POST", `/time-entries/${one.id}/unbill`, {})).status).toBe(409);
  expect((await entries(`invoice_id=${id}`))[0]).toMatchObject({ invoice_number: "INV-0001" });
  await call("DELETE", `/invoices/${id}`);
  expect(await entries("status=unbilled")).toHaveLength(2);
});

test("time that is added to a draft carries one rate of each tax", async () => {
  const { call, draft, log, invoice } = await accountWithTime();
  const taxes = [
    { id: "t1", name: "VAT", rate: "19" },
    { id: "t2", name: "VAT", rate: "7" },
  ];
  const { id } = await draft({ taxes, lines: [line({ tax_ids: ["t2"] })] });
  const entry = await log("1:00");
  await call("POST", "/time-entries/bill", { invoice_id: id, entry_ids: [entry.id] });
  expect((await invoice(id)).lines.map(({ tax_ids }) => tax_ids)).toEqual([["t2"], ["t1"]]);
});

test("time entries are billed to their own customer, and only once if the invoice repeats", async () => {
  const { service, call, payload, log, linesOf, issued, list } = await accountWithTime();
  const hours = (await linesOf(await log("1:30"))).map((timeLine) => line({ ...timeLine }));
  const other = await call<{ contact: { id: string } }>("POST", "/contacts", { first_name: "Eve" });
  const wrong = await call(
    "POST",
    "/invoices",
    payload({ contact_id: other.body.contact.id, lines: hours }),
  );
  expect(wrong.body.message).toContain("somebody else's, or gone: “Sanding”");

  const monthly = {
    frequency: "monthly",
    next_run_date: "2027-03-01",
    end_date: null,
    auto_send: true,
  };
  const { id } = await issued({ lines: [line(), ...hours] });
  await call("PUT", `/invoices/${id}/recurring`, monthly);
  await service.service.tick();
  const totals = (await list()).invoices.map(({ total }) => total.display).sort();
  expect(totals).toEqual(["100.00", "220.00"]);
  const only = await issued({
    lines: (await linesOf(await log("2h"))).map((timeLine) => line({ ...timeLine })),
  });
  expect((await call("PUT", `/invoices/${only.id}/recurring`, monthly)).status).toBe(409);
});

test("a time entry has the same amount in its list and on the invoice", async () => {
  const { log, linesOf, draft } = await accountWithTime();
  const entry = await log("1.001944h", "90");
  const lines = (await linesOf(entry)).map((timeLine) => line({ ...timeLine }));
  expect(entry.amount).toBe("90.17");
  expect((await draft({ lines })).total.display).toBe("90.17");
});

test.each([
  ["up", 15, "1.25"],
  ["nearest", 15, "1"],
  ["up", 0, "1.116667"],
])("hours are billed %s to %s minutes", async (rounding_mode, rounding_minutes, hours) => {
  const { call, log, linesOf } = await accountWithTime();
  await call("PUT", "/invoice-settings/time-billing", {
    default_rate: "90",
    rounding_minutes,
    rounding_mode,
  });
  const [timeLine] = await linesOf(await log("1:07", null));
  expect(timeLine).toMatchObject({ quantity: hours, unit_price: "90", name: "Sanding" });
});
