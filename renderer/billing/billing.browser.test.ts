import { expect, test } from "vitest";
import { DAY_MS } from "../../domain/durations.ts";
import { openPage, type StubApi } from "../testing/browser.ts";

const amount = (display: string) => ({ minor: Number(display) * 100, display });

const invoice = (number: string, customer_name: string, fields: object = {}) => ({
  id: number,
  number,
  customer_name,
  contact_id: "c",
  company_id: null,
  business: { name: "Maya", address: null, logo_url: null },
  currency: "CAD",
  issue_date: "2026-05-01",
  due_date: "2099-05-01",
  sent_at: null,
  status: "issued",
  lines: [],
  charges: [],
  tax_breakdown: [],
  notes: null,
  terms: null,
  subtotal: amount("10.00"),
  tax: amount("0"),
  total: amount("10.00"),
  amount_paid: amount("0"),
  balance: amount("10.00"),
  ...fields,
});

const SUMS = {
  outstanding: { CAD: 1000 },
  overdue_by_currency: {},
  status_totals: { outstanding: 1, all: 9, draft: 1, paid: 1 },
};
const reply = (...invoices: object[]) => ({ invoices, total: invoices.length, ...SUMS });

const open = (route: string, invoices: StubApi, more: StubApi = {}, locale = "en-US") =>
  openPage(`?again#/${route}`, {
    locale,
    api: {
      auth: {
        getActiveSession: () => ({
          user: {
            id: "u",
            email: "maya@shop.test",
            display_name: "Maya",
            email_verified: 1,
            onboarding_completed_at: "2026-01-01T00:00:00Z",
          },
        }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      invoices,
      ...more,
    },
  });

test("the list shows the rows of the chosen tab and search, even if an older reply comes late", async () => {
  let answerPaid = (_: object) => {};
  const page = await open("invoices", {
    list: ({ status, q }: { status?: string; q?: string }) => {
      if (q) return reply(invoice("INV-9", "Bea Moss"), invoice("INV-8", "Bea Moss"));
      if (status === "paid") return new Promise((resolve) => (answerPaid = resolve));
      if (status === "draft") return reply(invoice("", "Cy Drew", { number: null }));
      return reply(invoice("INV-1", "Ada Tessier"), invoice("INV-2", "Bea Moss"));
    },
  });
  const rows = async () => (await page.locator("tbody tr a").allTextContents()).join();
  await expect.poll(rows).toBe("INV-1,INV-2");
  await page.getByRole("button", { name: /^Paid/ }).click();
  await expect.poll(rows).toBe("");
  await page.getByRole("button", { name: /^Drafts/ }).click();
  await expect.poll(rows).toBe("Draft");
  answerPaid(reply(invoice("INV-3", "Late")));
  await page.getByRole("button", { name: /^Outstanding/ }).click();
  await expect.poll(rows).toBe("INV-1,INV-2");
  // The loaded rows are filtered at once. Then the service searches all tabs.
  await page.getByLabel("Search number or customer").fill("moss");
  await expect.poll(rows).toBe("INV-9,INV-8");
});

test("a payment and an email whose replies were lost are sent again as the same request", async () => {
  const requests: object[] = [];
  const lost = (_: string, body: object) => {
    requests.push(body);
    throw Object.assign(new Error("Refused."), { code: "NETWORK" });
  };
  const mailbox = { email_address: "maya@shop.test", display_name: "Maya" };
  const page = await open(
    "invoices/INV-1",
    {
      get: () => invoice("INV-1", "Ada Tessier"),
      ledger: () => ({ payments: [], overpaid: null }),
      recurringGet: () => null,
      emailDefaults: () => ({
        ...{ subject: "Yours", message: "Hi", own_sender: "post@hub.test" },
        stored_addresses: ["ada@b.test"],
      }),
      recordPayment: lost,
      send: lost,
    },
    {
      creditNotes: { list: () => [] },
      email: { accounts: () => [mailbox], sendAs: { list: () => [mailbox] } },
    },
  );
  const amountField = page.getByLabel("Amount (CAD)");
  const networkError = page.getByText(/can't reach your account/);
  for (const typed of ["5", "5"]) {
    await amountField.fill(typed);
    await amountField.press("Enter");
    await networkError.waitFor();
  }
  await page.getByRole("button", { name: "Send invoice" }).click();
  const dialog = page.getByRole("dialog");
  const from = dialog.getByLabel("From");
  await expect
    .poll(() => from.locator("option").allTextContents())
    .toEqual(["Maya <maya@shop.test>", "Halvery’s address (post@hub.test)"]);
  await from.selectOption("halvery");
  const keepsAddress = dialog.getByLabel(
    "Send reminders, receipts and later invoices to this address",
  );
  await dialog.getByLabel("To").fill("ada@b.test");
  expect(await keepsAddress.count()).toBe(0);
  await dialog.getByLabel("To").fill("mother@b.test");
  await keepsAddress.check();
  for (const _ of [1, 2]) {
    await dialog.getByRole("button", { name: "Send invoice" }).click();
    await dialog.getByText(/can't reach your account/).waitFor();
  }
  await expect.poll(() => requests.length).toBe(4);
  const [payment, samePayment, email, sameEmail] = requests;
  expect(samePayment).toEqual(payment);
  const mail = { send_via: "halvery", subject: "Yours", to: "mother@b.test" };
  expect(email).toMatchObject({ ...mail, is_billing_email: true });
  expect(sameEmail).toEqual(email);
});

test("a refund that Stripe refuses can be recorded by hand with a reason", async () => {
  const requests: { by_hand?: string }[] = [];
  const card = { id: "p", method: "card", reference: "cs_1", received_at: "2026-05-02" };
  const paid = { ...card, currency: "CAD", amount: amount("10.00"), left: amount("10.00") };
  const page = await open(
    "invoices/INV-1",
    {
      get: () => invoice("INV-1", "Ada Tessier", { status: "paid", balance: amount("0.00") }),
      ledger: () => ({ payments: [paid], overpaid: null }),
      recurringGet: () => null,
      refundPayment: (_: string, body: object) => {
        requests.push(body);
        if (requests.length > 1) return { note: "Taken off." };
        const words = "Stripe says: This charge has been charged back.";
        throw Object.assign(new Error(words), { code: "STRIPE_REFUSED" });
      },
    },
    { creditNotes: { list: () => [] } },
  );
  await page.getByRole("button", { name: "Refund" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Refund" }).click();
  await page.getByLabel("Reason").fill("Chargeback");
  await page.getByLabel("Reason").press("Enter");
  await page.getByText("Taken off.").waitFor();
  expect(requests.map(({ by_hand }) => by_hand)).toEqual([undefined, "Chargeback"]);
});

test("in German, amounts have a comma, and the user is asked about an unclear point", async () => {
  const amounts: string[] = [];
  const page = await open(
    "invoices/INV-1",
    {
      get: () => invoice("INV-1", "Ada Tessier", { currency: "EUR" }),
      ledger: () => ({ payments: [], overpaid: null }),
      recurringGet: () => null,
      recordPayment: (_: string, { amount }: { amount: string }) => {
        amounts.push(amount);
        throw new Error("Noted.");
      },
    },
    { creditNotes: { list: () => [] } },
    "de-DE",
  );
  const field = page.getByLabel("Amount (EUR)");
  await field.fill("");
  await field.pressSequentially("1.500");
  await page.getByText("Write 1500, or 1,500 for a fraction").waitFor();
  await field.pressSequentially(",50");
  expect(await field.inputValue()).toBe("1.500,50");
  await field.press("Enter");
  await page.getByText("Noted.").waitFor();
  expect(amounts).toEqual(["1500.50"]);
});

test("an unsaved invoice is restored, but with today's date", async () => {
  const page = await open("invoices/new", {}, {});
  const notes = page.getByLabel("Notes to the customer");
  const date = page.getByLabel("Issue date");
  await notes.fill("Mind the step");
  const before = await date.inputValue();
  await page.clock.setFixedTime(Date.now() + 7 * DAY_MS);
  await page.reload();
  await expect.poll(() => notes.inputValue()).toBe("Mind the step");
  expect(await date.inputValue()).not.toBe(before);
});

test("an edit from before an update gets the fields that are new since", async () => {
  const stored = {
    ...invoice("INV-1", "Ada"),
    number: null,
    status: "draft",
    terms: "In cash",
    updated_at: "2026-05-01",
  };
  const sent: object[] = [];
  const page = await open("invoices/INV-1/edit", {
    get: () => ({
      ...stored,
      lines: [
        {
          id: "1",
          name: "Shelf",
          quantity: "1",
          unit_price: amount("10.00"),
          net: amount("10.00"),
        },
      ],
    }),
    update: (_id: string, fields: object) => {
      sent.push(fields);
      return stored;
    },
  });
  await page.getByLabel("Notes to the customer").fill("Mind the step");
  await page.evaluate(() => {
    for (const [name, text] of Object.entries(localStorage)) {
      if (!name.startsWith("hv.draft ")) continue;
      const kept = JSON.parse(text);
      delete kept.start.conditions;
      delete kept.values.conditions;
      localStorage.setItem(name, JSON.stringify(kept));
    }
  });
  await page.reload();
  await page.getByRole("button", { name: "Save" }).first().click();
  await expect.poll(() => sent).toMatchObject([{ notes: "Mind the step", terms: "In cash" }]);
});

test("Enter chooses the customer that was typed, not a suggestion for earlier text", async () => {
  const person = (name: string) => ({ id: name, first_name: name, last_name: null, email: null });
  const page = await open(
    "invoices/new",
    {},
    {
      contacts: {
        async pick(text: string) {
          if (!text) return [person("Ada")];
          await new Promise((done) => setTimeout(done, 300));
          return [person("Ben")];
        },
      },
      companies: { pick: () => [] },
    },
  );
  const customer = page.getByRole("combobox", { name: "Customer" });
  await customer.click();
  await page.getByRole("option", { name: "Ada" }).waitFor();
  await customer.fill("ben");
  await customer.press("Enter");
  await expect.poll(() => customer.inputValue()).toBe("Ben");
});

test("a customer's name arrives although the page is still loading, and Enter searches again after an error", async () => {
  const items = Promise.withResolvers<unknown[]>();
  let answer = (): Promise<unknown[]> => Promise.reject(new Error("Nobody answers."));
  const page = await open(
    "invoices/new",
    {},
    {
      invoiceItems: { list: () => items.promise },
      contacts: { pick: (text: string) => (text === "Ben" ? answer() : []) },
      companies: { pick: () => [] },
    },
  );
  await page.getByText("Loading…").waitFor();
  await page.keyboard.type("Be");
  items.resolve([]);
  const customer = page.getByRole("combobox", { name: "Customer" });
  await expect.poll(() => customer.inputValue()).toBe("Be");
  await page.keyboard.type("n");
  await page.getByText("Nobody answers. Press Enter to search again.").waitFor();
  const found = Promise.withResolvers<unknown[]>();
  answer = () => found.promise;
  await page.keyboard.press("Enter");
  // The user doesn't wait for the answer.
  await page.keyboard.press("Tab");
  found.resolve([{ id: "b", first_name: "Ben", last_name: "Moss", email: null }]);
  await expect.poll(() => customer.inputValue()).toBe("Ben Moss");
});

test("letters typed while a page loads don't get into a search that is opened then", async () => {
  const items = Promise.withResolvers<unknown[]>();
  const page = await open("invoices/new", {}, { invoiceItems: { list: () => items.promise } });
  await page.getByText("Loading…").waitFor();
  await page.keyboard.type("Be");
  await page.keyboard.press("Control+k");
  const search = page.getByRole("combobox", { name: "Search or jump to" });
  await search.waitFor();
  items.resolve([]);
  await page.getByPlaceholder("Start typing a name…").waitFor();
  expect(await search.inputValue()).toBe("");
});

test("a long report table ends with a button that shows the rest", async () => {
  const late = { currency: "CAD", minor: { old: 100 }, display: { old: "1.00", total: "1.00" } };
  const customers = Array.from({ length: 60 }, (_, i) => ({ ...late, customer: `Customer ${i}` }));
  const buckets = [{ key: "old", label: "Over 90 days" }];
  const report = { kind: "aging", buckets, totals: [late], customers, invoices: [] };
  const page = await open("billing/reports", { report: () => report });
  const table = await page.getByRole("table").first().boundingBox();
  const rest = page.getByRole("button", { name: "Show 10 more" });
  expect((await rest.boundingBox())?.y).toBeGreaterThan((table?.y ?? 0) + (table?.height ?? 0));
  await rest.click();
  await page.getByText("Customer 59").waitFor();
});
