import { type ClipboardEvent, type FormEvent, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { toast } from "sonner";
import type { MakersContact } from "../../../bridge/contract/desktop.ts";
import { apiClient } from "../../api/client.ts";
import { useAppStore } from "../../stores/app.ts";
import { useDraft } from "../../stores/drafts.ts";
import type { FeedbackKind } from "../../stores/feedback.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { FEEDBACK_KINDS } from "./kinds.ts";
import { readScreenshot, type Screenshot, ScreenshotField } from "./screenshot.tsx";
import { SupportContact } from "./support-contact.tsx";

interface FeedbackFormProps {
  initialKind?: FeedbackKind;
  onSent?: () => void;
}

export function FeedbackForm(props: FeedbackFormProps) {
  const contact = useLoad(() => apiClient.bug.contact(), []);
  if (contact.state === "loading") return null;
  // If reports can't be sent, don't let the user write one.
  return contact.state === "loaded" && contact.value.takesReports ? (
    <ReportForm {...props} contact={contact.value} />
  ) : (
    <SupportContact email={contact.state === "loaded" ? contact.value.email : null} />
  );
}

function ReportForm(props: FeedbackFormProps & { contact: MakersContact }) {
  const { initialKind = "bug", onSent, contact } = props;
  const page = useLocation().pathname;
  const userEmail = useAppStore((state) => state.userEmail);
  const [kind, setKind] = useState(initialKind);
  const text = useDraft("feedback", "");
  const [email, setEmail] = useState(userEmail);
  const [screenshot, setScreenshot] = useState<Screenshot | null>(null);
  const [isSending, setSending] = useState(false);
  useEffect(() => setKind(initialKind), [initialKind]);
  const texts = FEEDBACK_KINDS.find(({ value }) => value === kind) ?? FEEDBACK_KINDS[0];

  const attach = async (file: File) => setScreenshot((await readScreenshot(file)) ?? screenshot);
  function paste(event: ClipboardEvent) {
    const picture = [...event.clipboardData.files].find(({ type }) => type.startsWith("image/"));
    if (!picture) return;
    event.preventDefault();
    attach(picture);
  }
  async function send(event: FormEvent) {
    event.preventDefault();
    setSending(true);
    try {
      const reply = await apiClient.bug.report({
        kind,
        page,
        description: text.value.trim(),
        email: email.trim() || undefined,
        screenshot_base64: screenshot?.dataUrl,
      });
      if (!reply.ok) throw new Error(reply.message);
      toast.success(texts.thanks);
      text.forget();
      setScreenshot(null);
      onSent?.();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not send. Please try again."));
    } finally {
      setSending(false);
    }
  }

  return (
    <form onSubmit={send} onPaste={paste} className="flex flex-col gap-4">
      <SegmentedControl
        aria-label="What it is about"
        value={kind}
        onChange={setKind}
        options={FEEDBACK_KINDS}
        className="max-sm:h-auto! max-sm:auto-rows-[36px] max-sm:grid-flow-row"
      />
      <FormField label={texts.prompt} required>
        <TextArea
          rows={5}
          value={text.value}
          disabled={isSending}
          placeholder={texts.placeholder}
          onChange={(event) => text.set(event.target.value)}
        />
      </FormField>
      <ScreenshotField
        screenshot={screenshot}
        onFile={attach}
        onRemove={() => setScreenshot(null)}
      />
      <FormField label="Reply to (optional)">
        <TextInput
          type="email"
          value={email}
          disabled={isSending}
          placeholder="you@example.com"
          onChange={(event) => setEmail(event.target.value)}
        />
      </FormField>
      <div className="flex items-start gap-4">
        <p className="min-w-0 flex-1 text-muted text-small">
          Along with this go the address of the page you are on, and the versions of Halvery and of
          your system. Nothing from your records does
          {contact.email && `. You can also write to ${contact.email}`}.
        </p>
        <PrimaryButton loading={isSending} loadingLabel="Sending…" disabled={!text.value.trim()}>
          Send
        </PrimaryButton>
      </div>
    </form>
  );
}
