import { MessageCircle } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useCallback, useRef, useState } from "react";
import { toast } from "sonner";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { CarrierStrip } from "../../records/messages/carrier-strip.tsx";
import { FilledForNote } from "../../records/messages/filled-template.tsx";
import { FromNumberPicker, senderNumber } from "../../records/messages/from-number.tsx";
import { MergeFieldMenu } from "../../records/messages/merge-menu.tsx";
import { OptOutFooterIndicator } from "../../records/messages/opt-out-footer.tsx";
import { PlannedNote } from "../../records/messages/planned-note.tsx";
import { isTooLate } from "../../records/messages/sending-time.ts";
import { smsBlockReason, usePhoneNumbers } from "../../records/messages/sms-status.ts";
import { TextLength } from "../../records/messages/text-length.tsx";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { DateTimeField } from "../../ui/date-time-field.tsx";
import { formatDateText } from "../../ui/dates.ts";
import { FormNotice } from "../../ui/form.tsx";
import { FIELD_CLASS } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { typeOver } from "../../ui/type-over.ts";
import { TemplateButton } from "../conversation/template-button.tsx";
import { AddPictureButton, PictureStrip, usePictureDrop } from "../pictures/strip.tsx";
import { useSmsPictures } from "../pictures/use-pictures.ts";
import { showSendError } from "../send-error.ts";
import { Recipient } from "./recipient.tsx";
import { useNewText } from "./use-new-text.ts";

interface ComposeSmsDialogProps {
  open: boolean;
  onClose: () => void;
  onSent: () => void;
  initialContactId?: string;
}

export function ComposeSmsDialog(props: ComposeSmsDialogProps) {
  const { open, onClose, onSent, initialContactId } = props;
  const text = useNewText(initialContactId);
  const { body, recipient } = text;
  const [fromId, setFromId] = useState<string | null>(null);
  const [sendAt, setSendAt] = useState<string | null>(null);
  const [isTimeUnclear, setTimeUnclear] = useState(false);
  const [isSending, setSending] = useState(false);
  const area = useRef<HTMLTextAreaElement>(null);
  const attachArea = useCallback((field: HTMLTextAreaElement | null) => {
    area.current = field;
    // Put the cursor after the kept text.
    field?.setSelectionRange(field.value.length, field.value.length);
  }, []);

  const loadedNumbers = usePhoneNumbers();
  const blocked = smsBlockReason(loadedNumbers);
  const phone = recipient && smsPhoneOf(recipient);
  const numbers = loadedNumbers ?? [];
  const sender = senderNumber(numbers, fromId, recipient?.preferred_twilio_number_id);
  const pictures = useSmsPictures(phone, sender?.phone_number);
  const drop = usePictureDrop(pictures);

  const isEmpty = body.trim() === "" && pictures.items.length === 0;
  const canSend = phone && !isEmpty && !isTimeUnclear && !pictures.uploading && !isSending;

  async function send() {
    if (!recipient || !canSend) return;
    if (blocked) return void toast.error(blocked);
    if (isTooLate(sendAt)) return void toast.error("Schedule time must be in the future.");
    setSending(true);
    try {
      const { id } = recipient;
      await apiClient.sms.send(phone, text.ready(), id, sender?.id, sendAt, pictures.mediaIds);
      toast.success(sendAt ? `Scheduled for ${localTime(sendAt)}.` : "Message sent.");
    } catch (failure) {
      if (!showSendError(failure)) return setSending(false);
    }
    text.forget();
    onSent();
    onClose();
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) send();
  }

  return (
    <Modal
      open={open}
      onClose={onClose}
      icon={MessageCircle}
      title="New message"
      dismissable={!isSending}
      footerStart={
        <span className="-ml-2">
          <FromNumberPicker
            numbers={numbers}
            sender={sender}
            onChange={setFromId}
            disabled={isSending || blocked !== null}
          />
        </span>
      }
      footer={
        <>
          <SecondaryButton disabled={isSending} onClick={onClose}>
            Cancel
          </SecondaryButton>
          <PrimaryButton
            type="button"
            loading={isSending}
            loadingLabel={sendAt ? "Scheduling…" : "Sending…"}
            disabled={!canSend || blocked !== null}
            title={blocked ?? undefined}
            onClick={send}
          >
            {sendAt ? "Schedule" : "Send"}
          </PrimaryButton>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {blocked && (
          <FormNotice tone="warn">
            No phone number yet. Add one in Settings → Phone numbers to start sending.
          </FormNotice>
        )}
        <CarrierStrip compact />
        <Row label="To">
          <Recipient id={text.to} load={text.load} onChange={text.choose} nextField={area} />
        </Row>
        <Row label="When">
          <DateTimeField
            needsTime
            value={sendAt}
            min={new Date()}
            onChange={setSendAt}
            onUnclear={setTimeUnclear}
            aria-label="When"
            placeholder="Send immediately"
          />
          {sendAt && <PlannedNote />}
        </Row>
        <div
          {...drop.props}
          className={classes(
            FIELD_CLASS,
            "flex flex-col gap-2 p-3",
            drop.isOver && "border-accent! border-dashed bg-accent-soft",
          )}
        >
          <textarea
            ref={attachArea}
            data-first-focus={text.to}
            rows={6}
            value={body}
            readOnly={isSending}
            aria-label="Message"
            placeholder="Write your message…"
            onChange={(event) => text.write(event.target.value)}
            onKeyDown={onKeyDown}
            className="w-full resize-none bg-transparent leading-5 outline-none"
          />
          <PictureStrip pictures={pictures} />
          <div className="-mb-1 -ml-2 flex items-center gap-1">
            <TemplateButton
              disabled={isSending}
              onChoose={(template) => {
                text.applyTemplate(template, (body) => typeOver(area.current, body));
                area.current?.focus();
              }}
            />
            <MergeFieldMenu label="Insert merge…" field={area} onChange={text.write} />
            <AddPictureButton
              pictures={pictures}
              disabled={!recipient || blocked !== null || isSending}
            />
            <span className="ml-auto flex min-w-0">
              <TextLength text={body} />
            </span>
          </div>
        </div>
        {text.filledForOther && <FilledForNote name={text.filledForOther} />}
        <OptOutFooterIndicator />
      </div>
    </Modal>
  );
}

const localTime = (time: string) => formatDateText(time, "EEE, MMM d, h:mm a");

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex items-start gap-3">
    <span className="w-14 shrink-0 pt-2 font-medium text-second text-small">{label}</span>
    <div className="min-w-0 flex-1">{children}</div>
  </div>
);
