/** Creates accounts that can send campaigns, with a business, a Resend account and contacts. */
import type { CampaignReply } from "../../domain/api/campaigns/campaigns.ts";
import { changeSettings } from "../billing/settings.ts";
import { createContact } from "../contacts/contacts.ts";
import { resendStandIn } from "../core/providers/resend-testing.ts";
import { fakeTwilio } from "../core/providers/twilio-testing.ts";
import { type Account, insert } from "../core/store/account.ts";
import type { ServiceOptions } from "../create-service.ts";
import { testService } from "../testing.ts";

const PUBLIC = "https://shop.halvery.example";

export async function campaignAccount(options: Partial<ServiceOptions> = {}) {
  let clock = () => Date.now();
  const resend = await resendStandIn(() => clock());
  const on = testService({
    publicUrl: () => PUBLIC,
    ...options,
    env: { ...resend.env, ...options.env },
  });
  clock = () => on.service.now().getTime();
  const client = await on.signUp();
  client.account.write((tx) =>
    changeSettings(tx, { business_name: "Ada's shop", business_address: "1 Main St\nHamilton" }),
  );
  await client.call("POST", "/resend/connect", {
    api_key: `re_${"x".repeat(20)}`,
    from_email: "hi@shop.example",
    from_name: "Ada",
  });
  async function campaign(fields: object = {}): Promise<string> {
    const { body } = await client.call<CampaignReply>("POST", "/campaigns", {
      name: "News",
      content: email("Hello {{first_name}}", "<p>Hi {{contact.first_name}}</p>"),
      audience_filter: { all: [{ type: "all_contacts" }] },
      ...fields,
    });
    return body.campaign.id;
  }
  return {
    ...client,
    get account() {
      return client.account;
    },
    on,
    resend,
    /** Contacts 1 to `count`, with the addresses p1@x.example and so on. */
    addContacts(count: number) {
      client.account.write((tx) => {
        for (let number = 1; number <= count; number++) {
          insert(tx, "contacts", { first_name: `P${number}`, email: `p${number}@x.example` });
        }
      });
    },
    campaign,
    async sending(fields?: object): Promise<string> {
      const id = await campaign(fields);
      const { status, body } = await client.call("POST", `/campaigns/${id}/send-now`);
      if (status !== 200) throw new Error(JSON.stringify(body));
      return id;
    },
    read: async (id: string) =>
      (await client.call<CampaignReply>("GET", `/campaigns/${id}`)).body.campaign,
    /** Lets time pass in steps of a second, and runs the jobs of each. */
    async pass(seconds: number, step = 1_000) {
      for (let second = 0; second < seconds; second++) {
        on.setTime(step);
        await on.service.tick();
      }
    },
  };
}

/** Also connects Twilio, and creates contacts who have only a phone number. */
export async function textingAccount(numbers: Record<string, string>) {
  let now = () => new Date();
  const twilio = await fakeTwilio(() => now());
  const shop = await campaignAccount({ env: twilio.env, publicUrl: () => "http://localhost" });
  now = shop.on.service.now;
  const selected_sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  await shop.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids });
  shop.account.write((tx) => {
    for (const [first_name, phone] of Object.entries(numbers)) {
      createContact(tx, { first_name, phone });
    }
  });
  return Object.assign(shop, { twilio });
}

/**
 * Call this after the clock has jumped while the program was running. Otherwise new texts seem overdue, and campaigns
 * wait for them (`assertRepliesFetched`).
 */
export function fetchTextsOnTime(account: Account): void {
  account.write((tx) =>
    tx.run("UPDATE jobs SET due_at = ?1 WHERE kind = 'texts.ask' AND due_at < ?1", tx.now),
  );
}

export const email = (subject: string, html: string) => ({
  subject,
  blocks: [{ type: "text", props: { html } }],
});
