/** The functions for each type of step. `running.ts` handles branches and waits itself. */
import type { ActionType } from "../../../domain/api/workflows.ts";
import type { StepAction } from "./context.ts";
import { addToCampaign, createDeal, moveDeal, setDealValue } from "./deals.ts";
import { sendEmail, sendText } from "./messages.ts";
import { callByFrontdesk, fireWebhook, type OutsideAction } from "./outside.ts";
import {
  applyTag,
  createNote,
  createTask,
  removeTag,
  setCustomField,
  setStatus,
  updateField,
} from "./records.ts";

type ControlStep = "branch" | "delay";
type OutsideStep = "fire_webhook" | "ilvy_call";

export const ACTIONS: Record<Exclude<ActionType, ControlStep | OutsideStep>, StepAction> = {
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

export const isOutside = (type: ActionType): type is OutsideStep =>
  Object.hasOwn(OUTSIDE_ACTIONS, type);

export const OUTSIDE_ACTIONS: Record<OutsideStep, OutsideAction> = {
  fire_webhook: fireWebhook,
  ilvy_call: callByFrontdesk,
};
