/** Steps that make and move deals, and the one that leads into a campaign. */
import { unmistakable } from "../../../domain/typed.ts";
import { textOf } from "../../../domain/workflows/mapping.ts";
import { valueAt } from "../../../domain/workflows/variables.ts";
import { act } from "../../actions.ts";
import { addByName } from "../../campaigns/audience/named.ts";
import { campaignById } from "../../campaigns/campaigns.ts";
import { dealById } from "../../deals/deals.ts";
import { stageById } from "../../deals/stages.ts";
import { typedValue } from "../../deals/typed-value.ts";
import { refuse } from "../../ground/refusal.ts";
import { type Act, type Acting, contactOf, done, fill, NO_CONTACT, skipped } from "./acting.ts";

const NO_DEAL = "This run is about no deal.";

const dealFor = ({ run, values, text }: Acting): string | null =>
  text("deal_id") ||
  (run.entity_type === "deal" ? run.entity_id : ((values.entity.deal_id as string) ?? null));

export const moveDeal: Act = (acting) => {
  const deal_id = dealFor(acting);
  if (!deal_id) return skipped(NO_DEAL);
  const stage = stageById(acting.tx, acting.text("stage_id"));
  const moved = dealById(acting.tx, deal_id).stage_id !== stage.id;
  if (moved) act(acting.tx, "deal.update", { stage_id: stage.id }, deal_id);
  const detail = moved ? `To "${stage.name}"` : `It was in "${stage.name}" already`;
  return done(detail, { deal_id, stage_name: stage.name, moved });
};

export const createDeal: Act = (acting) => {
  const { tx, run, values, text, words } = acting;
  const company = run.entity_type === "company" ? run.entity_id : values.contact.company_id;
  const deal = act(tx, "deal.create", {
    title: words("title"),
    value_cents: centsIn(acting) ?? 0,
    stage_id: text("stage_id") || null,
    contact_id: contactOf(acting),
    company_id: company ?? null,
  });
  const { id: deal_id, title, value_cents } = deal;
  return done(`"${title}"`, { deal_id, title, value_cents });
};

export const setDealValue: Act = (acting) => {
  const deal_id = dealFor(acting);
  if (!deal_id) return skipped(NO_DEAL);
  const value_cents = centsIn(acting);
  if (value_cents === null)
    throw refuse("INVALID_BODY", "The value is blank once it is filled in.");
  act(acting.tx, "deal.update", { value_cents }, deal_id);
  return done(acting.text("value"), { deal_id, value_cents });
};

function centsIn({ tx, config, values }: Acting): number | null {
  const typed = fill(String(config.value ?? ""), values, {
    read(path) {
      const value = valueAt(values, path);
      return typeof value === "number" ? unmistakable(value) : textOf(value);
    },
  });
  return typed ? typedValue(tx, typed) : null;
}

/** Under the campaign's own rules: nobody is in it twice, and who wants no mail gets none. */
export const addToCampaign: Act = (acting) => {
  const contact_id = contactOf(acting);
  if (!contact_id) return skipped(NO_CONTACT);
  const { tx } = acting;
  const campaign = campaignById(tx, acting.text("campaign_id"));
  const { id, name, status, enrolment_mode, enrolled_at } = campaign;
  if (enrolment_mode !== "ongoing" || status !== "sending") {
    throw refuse("CONFLICT", `"${name}" isn't an ongoing campaign that is sending.`);
  }
  const isIn = () =>
    tx.get(
      "SELECT 1 FROM campaign_recipients WHERE campaign_id = ? AND contact_id = ?",
      id,
      contact_id,
    ) !== undefined;
  if (isIn()) return skipped(`They are in "${name}" already.`);
  addByName(tx, id, [contact_id]);
  // A campaign that has just begun enrols all of its people together, in a moment.
  if (!enrolled_at || isIn()) return done(`"${name}"`);
  return skipped(`"${name}" can't reach them, or they opted out.`);
};
