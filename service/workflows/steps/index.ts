/** What carries out each type of step. Branches and waits steer the run itself (`running.ts`). */
import type { ActionType } from "../../../domain/api/workflows.ts";
import type { Act } from "./acting.ts";
import { addToCampaign, createDeal, moveDeal, setDealValue } from "./deals.ts";
import { sendEmail, sendText } from "./messages.ts";
import { type ActOutside, callByFrontdesk, fireWebhook } from "./outside.ts";
import {
  applyTag,
  createNote,
  createTask,
  removeTag,
  setCustomField,
  setStatus,
  updateField,
} from "./records.ts";

type Steering = "branch" | "delay";
type AskedOutside = "fire_webhook" | "ilvy_call";

export const ACTS: Record<Exclude<ActionType, Steering | AskedOutside>, Act> = {
  apply_tag: applyTag,
  remove_tag: removeTag,
  send_sms: sendText,
  send_email: sendEmail,
  create_task: createTask,
  create_note: createNote,
  update_field: updateField,
  set_custom_field: setCustomField,
  add_to_campaign: addToCampaign,
  move_deal_stage: moveDeal,
  create_deal: createDeal,
  set_deal_value: setDealValue,
  set_status: setStatus,
};

export const isOutside = (type: ActionType): type is AskedOutside =>
  Object.hasOwn(ACTS_OUTSIDE, type);

export const ACTS_OUTSIDE: Record<AskedOutside, ActOutside> = {
  fire_webhook: fireWebhook,
  ilvy_call: callByFrontdesk,
};
