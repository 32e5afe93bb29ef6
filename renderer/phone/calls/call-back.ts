import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import { otherNumber } from "../../records/calls/call-words.ts";
import { usePhoneStore } from "../../stores/phone.ts";

export function callBack(call: CallRecord): void {
  const number = otherNumber(call);
  if (!number) return;
  const { contact_id: contactId, contact_name } = call;
  usePhoneStore.getState().openDialerWith({
    number,
    contactId,
    contactName: contact_name.trim() || null,
  });
}
