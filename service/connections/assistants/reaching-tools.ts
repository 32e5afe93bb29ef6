/** Tools with which assistants reach people: signing, meetings, voicemail and test messages. */
import { z } from "zod";
import { BEFORE_SENDING_ROLE } from "../../../domain/signing.ts";
import { meetingTypes } from "../../calendar/meeting-types.ts";
import { bookForGuest, bookingBody, daysQuery, openSlots } from "../../calendar/own-bookings.ts";
import { sendTest } from "../../campaigns/sending/test-message.ts";
import { remind, textLink } from "../../documents/reminding.ts";
import { listRequests, requestDetails, requestFilter } from "../../documents/request-replies.ts";
import { requestBody, sendForSigning } from "../../documents/sending.ts";
import { listTemplates } from "../../documents/templates.ts";
import { dropByCall, leaveDrop } from "../../phone/drops/leave-drop.ts";
import { storedDrops } from "../../phone/drops/sounds.ts";
import { readingTool, sendingTool, type Tool, type ToolContext, tool } from "./tool.ts";

const id = z.string().max(100);

export const REACHING_TOOLS: Record<string, Tool> = {
  list_signing_templates: readingTool(
    "Documents that can be sent for signing: the roles of those who sign, and under prefill what can be filled in before.",
    z.object({}),
    (account) => ({
      templates: listTemplates(account).map(({ id, name, message, roles, fields }) => ({
        id,
        name,
        message,
        roles,
        prefill: fields
          .filter(({ role }) => role === BEFORE_SENDING_ROLE)
          .map(({ id, type, label, required }) => ({ id, type, label, required })),
      })),
    }),
  ),
  find_signing_requests: readingTool(
    "Documents that were sent for signing, the newest first.",
    requestFilter,
    listRequests,
  ),
  get_signing_request: {
    ...tool(
      "A document that was sent for signing: who has signed, and its history.",
      z.object({ id }),
      signingOf,
    ),
    reads: true,
  },
  send_for_signing: sendingTool(
    "Sends a document to people to sign, by email, with one entry under signers for each role of its template. Ask the user first. What became of the emails stands in the history that comes back.",
    requestBody
      .pick({
        template_id: true,
        title: true,
        message: true,
        ordered: true,
        signers: true,
        prefill: true,
      })
      .required({ template_id: true }),
    async (work, document) =>
      signingOf(work, { id: await sendForSigning(work.service, work.account, document) }),
  ),
  // Takes one signer. Of several, some could get the email while it is refused for others.
  remind_signer: sendingTool(
    "Reminds somebody by email whose turn it is to sign this document.",
    z.object({ id, signer_id: id }),
    async (work, { id, signer_id }) => {
      await remind(work.service, work.account, { id, signer_id });
      return signingOf(work, { id });
    },
  ),
  text_signing_link: sendingTool(
    "Texts a signer the link by which they sign this document, to their contact's number or another one.",
    z.object({ id, signer_id: id, phone: z.string().max(50).optional() }),
    async (work, wanted) => {
      await textLink(work.service, work.account, wanted);
      return signingOf(work, wanted);
    },
  ),
  list_meeting_types: readingTool(
    "The kinds of meetings that can be booked.",
    z.object({}),
    (account) => ({ meeting_types: meetingTypes(account) }),
  ),
  get_open_times: readingTool(
    "When a kind of meeting can be booked on these days.",
    daysQuery.extend({ meeting_type_id: id }),
    async (account, { meeting_type_id, ...days }) => ({
      open_times: await openSlots(account, meeting_type_id, days),
    }),
  ),
  book_meeting: sendingTool(
    "Books a meeting for a contact, who gets a confirmation and reminders by email and text.",
    bookingBody
      .pick({ start_at: true, contact_id: true, location_type: true, location: true })
      .required({ contact_id: true })
      .extend({ meeting_type_id: id }),
    ({ service, account }, { meeting_type_id, ...booking }) =>
      bookForGuest(service, account, meeting_type_id, { ...booking, allow_overlap: false }),
  ),
  list_voicemail_drops: readingTool(
    "The recorded messages that can be left on somebody's voicemail.",
    z.object({}),
    (account) => ({
      voicemail_drops: storedDrops(account).map(
        ({ id, name, duration_ms, script_text, audio_file }) => ({
          id,
          name,
          duration_ms,
          script_text,
          has_audio: audio_file !== null,
        }),
      ),
    }),
  ),
  leave_voicemail: sendingTool(
    "Calls this number at once and plays a recorded message after the beep of its voicemail, or to the person who answers.",
    dropByCall,
    ({ service, account }, drop) => leaveDrop(service, account, drop),
  ),
  send_campaign_test: sendingTool(
    "Sends one copy of a campaign to this address, or this number for a text, to look at before it goes out.",
    z.object({ id, to: z.string().trim().min(1, "is missing").max(300) }),
    async ({ service, account }, { id, to }) => {
      await sendTest(service, account, id, to);
      return { ok: true };
    },
  ),
};

/** Leaves out the links, because an assistant could sign with them. */
function signingOf({ service, account }: ToolContext, { id }: { id: string }) {
  const { signers, ...about } = requestDetails(service, account, id);
  return { ...about, signers: signers.map(({ sign_url: _, ...signer }) => signer) };
}
