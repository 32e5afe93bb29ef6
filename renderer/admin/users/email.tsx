import { Send } from "lucide-react";
import { type FormEvent, useState } from "react";
import { toast } from "sonner";
import type { AdminUserRow } from "../../../domain/api/admin.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextArea, TextInput } from "../../ui/input.tsx";

interface EmailUserDialogProps {
  user: AdminUserRow;
  onClose: () => void;
  onSent: () => void;
}

export function EmailUserDialog({ user: { id, email }, onClose, onSent }: EmailUserDialogProps) {
  const [subject, setSubject] = useState("");
  const [text, setText] = useState("");
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  async function send(event: FormEvent) {
    event.preventDefault();
    setProblem(null);
    setSending(true);
    try {
      const { message } = await apiClient.admin.emailUser(id, subject.trim(), text.trim());
      if (message) toast.error(message);
      else toast.success(`Sent to ${email}`);
      onClose();
      onSent();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "Could not send"));
      setSending(false);
    }
  }

  return (
    <FormDialog
      icon={Send}
      title={`Write to ${email}`}
      about={["Plain text", "Replies come to you", "Logged in the activity feed"]}
      submit="Send"
      submitting="Sending…"
      canSubmit={subject.trim() !== "" && text.trim() !== ""}
      isSaving={isSending}
      problem={problem}
      onSubmit={send}
      onClose={onClose}
    >
      <FormField label="Subject">
        <TextInput
          placeholder="Subject"
          value={subject}
          onChange={({ target }) => setSubject(target.value)}
        />
      </FormField>
      <FormField label="Message">
        <TextArea
          rows={8}
          placeholder="Hi — noticed you signed up yesterday. Anything I can help you set up?"
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </FormField>
    </FormDialog>
  );
}
