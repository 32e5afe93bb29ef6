/** The endpoints of billing settings, saved items and billing profiles. */
import { z } from "zod";
import type {
  BillingProfileReply,
  BillingProfilesReply,
  SavedItemReply,
  SavedItemsReply,
} from "../../../domain/api/billing/saved.ts";
import type {
  InvoiceSettingsPatch,
  InvoiceSettingsReply,
  PaymentReminderSettings,
  TaxNumbersReply,
  TaxPresetsReply,
  TimeBillingReply,
} from "../../../domain/api/billing/settings.ts";
import type { App } from "../../core/area.ts";
import { line, name, prose, readBody, readQuery, text, unused } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { writeSetting } from "../../core/settings/stored.ts";
import { softDelete } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { lastTaxes } from "../documents.ts";
import { changeNumbering, numbering } from "../numbers.ts";
import { amount, currency, exchangeRate, rate } from "../request-schemas.ts";
import { accountCurrency, changeSettings, loadSettings, taxNumbersOf } from "../settings.ts";
import {
  hourlyRate,
  reminderPatch,
  remindersOf,
  saveReminders,
  saveTaxPresets,
  taxNumbers,
  taxPresets,
  taxPresetsOf,
  timeBilling,
  timeBillingOf,
} from "./choices.ts";
import { readLogo } from "./images.ts";
import { changeItem, createItem, itemById, savedItems } from "./items.ts";
import { createProfile, profileOf, profilesWhere, updateProfile } from "./profiles.ts";
import { exchangeRates, latestRate, refreshRates, saveRates } from "./rates.ts";

const paymentDays = z.int().min(0, "are below 0").max(365, "are more than 365 days");
const emptyText = z.literal("");

const settingsPatch = z.object({
  business_name: line(200),
  business_email: line(200),
  business_phone: line(100),
  business_address: prose(1_000),
  business_tax_id: line(100),
  business_website: line(300),
  logo_url: text(300).nullish(),
  payment_instructions: prose(),
  email_subject: line(200),
  email_message: prose(),
  // An empty text changes nothing.
  default_currency_is_guess: unused,
  default_currency: z.union([emptyText.transform(() => undefined), currency]).nullish(),
  default_terms_days: paymentDays.nullish(),
  default_notes: prose(),
  default_terms_text: prose(),
  number_prefix: text(16).trim().optional(),
  number_padding: z.int().min(0).max(12, "are more than 12 digits").optional(),
  next_number: z.int().min(1, "is below 1").max(1e12, "is too much").optional(),
  currencies: z.record(currency, z.union([emptyText, exchangeRate])).optional(),
} satisfies Record<keyof InvoiceSettingsPatch, z.ZodType>);

export function settingsRoutes(app: App, service: Service): void {
  app.get("/invoice-settings", (c) => c.json(settingsReply(c.var.account)));

  app.patch("/invoice-settings", async (c) => {
    const body = await readBody(c, withBefore(settingsPatch));
    const { account } = c.var;
    const logo = body.logo_url === undefined ? undefined : readLogo(account, body.logo_url);
    account.write((tx) => {
      const {
        logo_url: _,
        number_prefix,
        number_padding,
        next_number,
        currencies,
        ...rest
      } = mergeWithStored(presentValues(tx), body);
      const fields = { ...rest, logo, default_currency: rest.default_currency ?? undefined };
      const base = accountCurrency(tx);
      changeSettings(tx, withoutUndefined(fields));
      const numbers = withoutUndefined({
        prefix: number_prefix,
        padding: number_padding,
        next_number,
      });
      if (Object.keys(numbers).length > 0) changeNumbering(tx, "invoice", numbers);
      const isOtherBase = accountCurrency(tx) !== base;
      const typed = currencies ?? (isOtherBase ? presentRates(tx) : undefined);
      if (typed) saveRates(tx, typed, isOtherBase);
    });
    // Rates that can't be looked up now are tried again each day.
    await refreshRates(service, account, { onlyMissing: true }).catch(() => {});
    return c.json(settingsReply(account));
  });

  app.post("/invoice-settings/refresh-rates", async (c) => {
    await refreshRates(service, c.var.account);
    return c.json(settingsReply(c.var.account));
  });

  app.get("/invoice-settings/rates/:currency{[A-Z]{3}}", async (c) =>
    c.json({ rate: await latestRate(service, c.var.account, c.req.param("currency")) }),
  );

  choiceRoutes(app);
  itemRoutes(app);
  profileRoutes(app);
}

const settingsReply = (db: Db): InvoiceSettingsReply => ({
  settings: loadSettings(db),
  numbering: numbering(db, "invoice"),
  currencies: exchangeRates(db),
  last_taxes: lastTaxes(db),
});

/** Returns the present settings in the form in which the page sends them. */
function presentValues(db: Db) {
  const { prefix, padding, next_number } = numbering(db, "invoice");
  const numbers = { number_prefix: prefix, number_padding: padding, next_number };
  return { ...loadSettings(db), ...numbers, currencies: presentRates(db) };
}

/** Returns the present rates in the form in which the page sends them. */
const presentRates = (db: Db): Record<string, string> =>
  Object.fromEntries(
    exchangeRates(db).map(({ currency, rate, is_manual }) => [currency, is_manual ? rate : ""]),
  );

const withoutUndefined = <T extends object>(
  fields: T,
): { [K in keyof T]: Exclude<T[K], undefined> } =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as never;

function choiceRoutes(app: App): void {
  app.get("/invoice-settings/tax-presets", (c) =>
    c.json({ presets: taxPresetsOf(c.var.account) } satisfies TaxPresetsReply),
  );
  app.put("/invoice-settings/tax-presets", async (c) => {
    const body = await readBody(c, withBefore(z.object({ presets: taxPresets })));
    const presets = c.var.account.write((tx) => saveTaxPresets(tx, body));
    return c.json({ presets } satisfies TaxPresetsReply);
  });

  app.get("/invoice-settings/tax-numbers", (c) =>
    c.json({ numbers: taxNumbersOf(c.var.account) } satisfies TaxNumbersReply),
  );
  app.put("/invoice-settings/tax-numbers", async (c) => {
    const body = await readBody(c, withBefore(z.object({ numbers: taxNumbers })));
    const numbers = c.var.account.write((tx) => {
      const { numbers } = mergeWithStored({ numbers: taxNumbersOf(tx) }, body);
      writeSetting(tx, "tax_numbers", numbers);
      return numbers;
    });
    return c.json({ numbers } satisfies TaxNumbersReply);
  });

  app.get("/invoice-settings/time-billing", (c) =>
    c.json({ time_billing: timeBillingOf(c.var.account) } satisfies TimeBillingReply),
  );
  app.put("/invoice-settings/time-billing", async (c) => {
    const body = await readBody(c, withBefore(timeBilling));
    const time_billing = c.var.account.write((tx) => {
      const next = mergeWithStored(timeBillingOf(tx), body);
      if (
        next.default_rate !== null &&
        hourlyRate(next.default_rate, accountCurrency(tx)) === null
      ) {
        throw refuseField("default_rate", "is not an hourly rate such as 85.00");
      }
      writeSetting(tx, "time_billing", next);
      return next;
    });
    return c.json({ time_billing } satisfies TimeBillingReply);
  });

  app.get("/invoice-settings/reminders", (c) => {
    const { since: _, ...reply } = remindersOf(c.var.account);
    return c.json(reply satisfies PaymentReminderSettings);
  });
  app.put("/invoice-settings/reminders", async (c) => {
    const changes = await readBody(c, reminderPatch);
    const kept = c.var.account.write((tx) => saveReminders(tx, changes));
    return c.json(kept satisfies PaymentReminderSettings);
  });
}

const itemBody = z.object({
  name: name(500),
  description: prose().transform((typed) => typed ?? null),
  base_currency: currency,
  unit_price: amount,
  default_tax_rate: z
    .union([emptyText, rate])
    .nullable()
    .transform((typed) => typed || null),
  prices: z.record(currency, amount),
});

function itemRoutes(app: App): void {
  app.get("/invoice-items", (c) =>
    c.json({ items: savedItems(c.var.account) } satisfies SavedItemsReply),
  );
  app.get("/invoice-items/:id", (c) =>
    c.json({ item: itemById(c.var.account, c.req.param("id")) } satisfies SavedItemReply),
  );
  app.post("/invoice-items", async (c) => {
    const body = await readBody(c, itemBody);
    const item = c.var.account.write((tx) => createItem(tx, body));
    return c.json({ item } satisfies SavedItemReply, 201);
  });
  app.patch("/invoice-items/:id", async (c) => {
    const body = await readBody(c, withBefore(itemBody));
    const item = c.var.account.write((tx) => changeItem(tx, c.req.param("id"), body));
    return c.json({ item } satisfies SavedItemReply);
  });
  app.delete("/invoice-items/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "invoice_items", c.req.param("id")));
    return c.json({ ok: true });
  });
}

const link = text(100).nullish();
const profileBody = z.object({
  contact_id: link,
  company_id: link,
  currency: currency.optional(),
  payment_terms_days: paymentDays.optional(),
  billing_email: line(200),
  billing_address: prose(1_000),
  tax_id: line(100),
  tax_exempt: z.boolean().optional(),
});

function profileRoutes(app: App): void {
  app.get("/billing-profiles", (c) => {
    const customer = readQuery(
      c,
      z.object({ contact_id: text(100).optional(), company_id: text(100).optional() }),
    );
    const profile = profileOf(c.var.account, customer);
    const isAsked = customer.contact_id || customer.company_id;
    const profiles = isAsked
      ? [profile].filter((entry) => entry !== null)
      : profilesWhere(c.var.account);
    return c.json({ profiles, profile } satisfies BillingProfilesReply);
  });
  app.post("/billing-profiles", async (c) => {
    const body = await readBody(c, withBefore(profileBody));
    const profile = c.var.account.write((tx) => createProfile(tx, body));
    return c.json({ profile } satisfies BillingProfileReply, 201);
  });
  app.patch("/billing-profiles/:id", async (c) => {
    const body = await readBody(c, withBefore(profileBody));
    const profile = c.var.account.write((tx) => updateProfile(tx, c.req.param("id"), body));
    return c.json({ profile } satisfies BillingProfileReply);
  });
  app.delete("/billing-profiles/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "billing_profiles", c.req.param("id")));
    return c.json({ ok: true });
  });
}
