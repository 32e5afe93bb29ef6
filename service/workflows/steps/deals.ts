/** Steps that create and change deals, and the one that adds contacts to a campaign. */
import { act } from "../../actions.ts";
import { addContacts, findRecipient } from "../../campaigns/audience/add-contacts.ts";
import { campaignById, letsPeopleWait } from "../../campaigns/campaigns.ts";
import { refuse } from "../../core/refusal.ts";
import { dealById } from "../../deals/deals.ts";
import { stageById } from "../../deals/stages.ts";
import { accountAmountFormat, readDealValue, typedValue } from "../../deals/typed-value.ts";
import {
  contactOf,
  done,
  NO_CONTACT,
  type StepAction,
  type StepContext,
  skipped,
  valueIn,
} from "./context.ts";

const NO_DEAL = "This run is about no deal.";

const dealFor = ({ run, values, text }: StepContext): string | null =>
  text("deal_id") ||
  (run.entity_type === "deal" ? run.entity_id : ((values.entity.deal_id as string) ?? null));

export const moveDeal: StepAction = (context) => {
  const deal_id = dealFor(context);
  if (!deal_id) return skipped(NO_DEAL);
  const stage = stageById(context.tx, context.text("stage_id"));
  const moved = dealById(context.tx, deal_id).stage_id !== stage.id;
  if (moved) act(context.tx, "deal.update", { stage_id: stage.id }, deal_id);
  const detail = moved ? `To "${stage.name}"` : `It was in "${stage.name}" already`;
  return done(detail, { deal_id, stage_name: stage.name, moved });
};

export const createDeal: StepAction = (context) => {
  const { tx, run, values, text, words } = context;
  const company = run.entity_type === "company" ? run.entity_id : values.contact.company_id;
  const typed = valueIn(context);
  const value = typed ? readDealValue(typed, accountAmountFormat(tx)) : 0;
  const deal = act(tx, "deal.create", {
    title: words("title"),
    value_cents: value ?? 0,
    // An unclear answer such as "2 to 3 thousand" mustn't cost the lead.
    ...(value === null && { notes: `Value: ${typed}` }),
    stage_id: text("stage_id") || null,
    contact_id: contactOf(context),
    company_id: company ?? null,
  });
  const { id: deal_id, title, value_cents } = deal;
  return done(`"${title}"`, { deal_id, title, value_cents });
};

export const setDealValue: StepAction = (context) => {
  const deal_id = dealFor(context);
  if (!deal_id) return skipped(NO_DEAL);
  const typed = valueIn(context);
  if (!typed) throw refuse("INVALID_BODY", "The value is blank once it is filled in.");
  const value_cents = typedValue(context.tx, typed);
  act(context.tx, "deal.update", { value_cents }, deal_id);
  return done(context.text("value"), { deal_id, value_cents });
};

/** The campaign's own rules apply: nobody is added twice, and contacts who opted out aren't added. */
export const addToCampaign: StepAction = (context) => {
  const contact_id = contactOf(context);
  if (!contact_id) return skipped(NO_CONTACT);
  const { tx } = context;
  const campaign = campaignById(tx, context.text("campaign_id"));
  const { id, name, status, enrolment_mode, enrolled_at } = campaign;
  const waits = letsPeopleWait(campaign);
  if (enrolment_mode !== "ongoing" || (status !== "sending" && !waits)) {
    throw refuse("CONFLICT", `"${name}" isn't an ongoing campaign that is sending.`);
  }
  if (findRecipient(tx, id, contact_id)) return skipped(`They are in "${name}" already.`);
  addContacts(tx, id, [contact_id]);
  const recipient = findRecipient(tx, id, contact_id);
  // A campaign that has just started adds all its contacts together, in a moment.
  const isAddedLater = !enrolled_at && !waits;
  if (!recipient && !isAddedLater) {
    return skipped(`"${name}" can't reach them, or they opted out.`);
  }
  const detail = waits ? " is paused. They get its first message once it is resumed." : "";
  return done(`"${name}"${detail}`, { recipient_id: recipient?.id });
};
