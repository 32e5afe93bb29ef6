/** Billing after records were merged, purged, reset or restored from a backup. */
import { expect, test } from "vitest";
import type { Invoice, InvoiceReply, InvoicesReply } from "../../domain/api/billing/invoices.ts";
import { billingAccount, line } from "./testing.ts";

test("a backup restores invoices exactly, also to another account, where the numbers continue", async () => {
  const { service, call, contact, issued, pay, invoice, credit } = await billingAccount();
  const taxes = [{ id: "t1", name: "GST", rate: "5" }];
  const { id } = await issued({ taxes, lines: [line({ tax_ids: ["t1"] })] });
  await call("POST", "/billing-profiles", { contact_id: contact, tax_exempt: true });
  await pay(id, "40");
  await credit(id, "10", { tax_ids: ["t1"] });
  await issued();
  const data = (await call("GET", "/backup/export")).body;

  const other = await service.signUp();
  const body = { data, mode: "replace", password: "correct horse" };
  expect((await other.call("POST", "/backup/restore", body)).body).toMatchObject({ failed: 0 });
  const back = (await other.call<InvoiceReply>("GET", `/invoices/${id}`)).body.invoice;
  expect(back).toEqual(await invoice(id));
  expect((await other.call("GET", `/invoices/${id}/payments`)).body).toEqual(
    (await call("GET", `/invoices/${id}/payments`)).body,
  );

  // Numbers that were used since stay taken after an older backup.
  await issued();
  await call("POST", "/backup/restore", body);
  expect((await issued()).number).toBe("INV-0004");
});

test("a backup whose invoices can't be read is refused as a whole", async () => {
  const { call, issued, list } = await billingAccount();
  await issued();
  const { body: backup } = await call<{ tables: { invoices: Record<string, string>[] } }>(
    "GET",
    "/backup/export",
  );
  const [row] = backup.tables.invoices;
  backup.tables.invoices = [{ ...row, lines: '[{"name":1}]' }];
  const body = { data: backup, mode: "replace", password: "correct horse" };
  expect(await call("POST", "/backup/restore", body)).toMatchObject({
    status: 400,
    body: { message: expect.stringContaining("lines is not a list of lines") },
  });
  expect((await list()).total).toBe(1);
});

test("merging a newer backup adds payments, time entries and tax exemptions to existing records", async () => {
  const { call, contact, issued, draft, pay, invoice } = await billingAccount();
  const backup = async () => (await call("GET", "/backup/export")).body;
  const restore = (data: object, mode: string) =>
    call("POST", "/backup/restore", { data, mode, password: "correct horse" });
  const taxes = [{ id: "t1", name: "GST", rate: "5" }];
  const { id } = await issued();
  const waiting = await draft({ taxes, lines: [line({ tax_ids: ["t1"] })] });
  const work = { duration: "1h", contact_id: contact };
  const logged = await call<{ entry: { id: string } }>("POST", "/time-entries", work);
  const time_entry_id = logged.body.entry.id;
  const older = await backup();
  await pay(id, "40");
  await issued({ lines: [line({ time_entry_id })] });
  await call("POST", "/billing-profiles", { contact_id: contact, tax_exempt: true });
  const newer = await backup();

  await restore(older, "replace");
  await restore(newer, "merge");
  expect(await invoice(id)).toMatchObject({ status: "partially_paid", balance: { minor: 6_000 } });
  expect(await invoice(waiting.id)).toMatchObject({ total: { minor: 10_000 } });
  const unbilled = await call("GET", "/time-entries?status=unbilled");
  expect(unbilled.body).toMatchObject({ entries: [] });
});

test("invoices move to the merged customer, and stay after the customer is purged", async () => {
  const { service, call, contact, issued, invoice } = await billingAccount();
  const { id, customer_name } = await issued();
  const created = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Bo",
  });
  const kept = created.body.contact.id;
  await call("POST", "/contacts/merge", { keep_id: kept, merge_ids: [contact] });
  const { body } = await call<InvoicesReply>("GET", `/invoices?contact_id=${kept}`);
  expect(body.invoices.map((invoice: Invoice) => invoice.id)).toEqual([id]);
  await call("DELETE", `/contacts/${kept}`);
  await service.passDays(33);
  expect(await invoice(id)).toMatchObject({ contact_id: null, customer_name });
});

test.each([
  ["the exempt one", true],
  ["the other", false],
])("a draft has the taxes of its customer after a merge that keeps %s", async (_name, isKept) => {
  const { call, contact, draft, invoice } = await billingAccount();
  const created = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Bo",
  });
  const exempt = created.body.contact.id;
  const taxes = [{ id: "t1", name: "GST", rate: "5" }];
  const { id } = await draft({ taxes, lines: [line({ tax_ids: ["t1"] })] });
  await call("POST", "/billing-profiles", { contact_id: exempt, tax_exempt: true });
  const [keep_id, other] = isKept ? [exempt, contact] : [contact, exempt];
  await call("POST", "/contacts/merge", { keep_id, merge_ids: [other] });
  const { total, updated_at } = await invoice(id);
  expect(total.minor).toBe(10_000);
  const seen = { updated_at, total_minor: total.minor };
  expect((await call("POST", `/invoices/${id}/issue`, seen)).status).toBe(200);
});
