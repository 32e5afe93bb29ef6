/** Calls the user's phone to record a message. */
import { Phone } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FormField } from "../../ui/form.tsx";
import { FormDialog } from "../../ui/form-dialog.tsx";
import { TextInput } from "../../ui/input.tsx";
import { Modal } from "../../ui/modal.tsx";
import { homeOfNumbers, readPhone } from "../../ui/phone.ts";

const POLL_MS = 3_000;

interface RecordDialogProps {
  title: string;
  /** Starts the call. Throws an error that can be shown to the user. */
  start: (phone: string) => Promise<void>;
  hasArrived: () => Promise<boolean>;
  onRecorded: () => void;
  onClose: () => void;
}

export function RecordDialog(props: RecordDialogProps) {
  const { title, start, onClose } = props;
  const [phone, setPhone] = useState("");
  const [called, setCalled] = useState<string | null>(null);
  const [isStarting, setStarting] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  useEffect(() => {
    const fill = (stored: string | null) => setPhone((typed) => typed || (stored ?? ""));
    apiClient.voice.getMobileFallback().then(fill, () => {});
  }, []);

  async function call() {
    const number = readPhone(phone);
    if (!number) {
      const example = "+44 20 7946 0958";
      setProblem(
        `Enter a valid number. Outside ${homeOfNumbers()}, include the country code (e.g. ${example}).`,
      );
      return;
    }
    setStarting(true);
    setProblem(null);
    try {
      await start(number);
      setCalled(number);
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "The call could not be placed."));
    }
    setStarting(false);
  }
  if (called) return <WaitForRecording {...props} called={called} />;
  return (
    <FormDialog
      icon={Phone}
      title={title}
      about={["We call you, and you speak it"]}
      submit="Call me"
      submitting="Calling…"
      canSubmit={phone.trim() !== ""}
      isSaving={isStarting}
      problem={problem}
      onClose={onClose}
      onSubmit={(event) => {
        event.preventDefault();
        void call();
      }}
    >
      <FormField
        label="Your phone"
        hint={`We’ll call this number — answer, record after the beep, press # to save. Outside ${homeOfNumbers()}, include the country code. Twilio charges your account its usual per-minute rate. Max 60 seconds.`}
      >
        <TextInput
          type="tel"
          placeholder="+1 416 555 1234"
          value={phone}
          onChange={({ target }) => setPhone(target.value)}
        />
      </FormField>
    </FormDialog>
  );
}

function WaitForRecording(props: RecordDialogProps & { called: string }) {
  const { title, called, hasArrived, onRecorded, onClose } = props;
  const latest = useRef({ hasArrived, onRecorded, onClose });
  latest.current = { hasArrived, onRecorded, onClose };
  useEffect(() => {
    let isOver = false;
    const timer = setInterval(async () => {
      if (!(await latest.current.hasArrived().catch(() => false)) || isOver) return;
      isOver = true;
      toast.success("Recording saved.");
      latest.current.onRecorded();
      latest.current.onClose();
    }, POLL_MS);
    return () => {
      isOver = true;
      clearInterval(timer);
    };
  }, []);
  return (
    <Modal
      open
      icon={Phone}
      title={title}
      onClose={onClose}
      footer={<SecondaryButton onClick={onClose}>Done</SecondaryButton>}
    >
      <p role="status">
        Calling {called} — answer, record after the beep, press <strong>#</strong> to save. It is
        saved by itself, also when you close this.
      </p>
    </Modal>
  );
}
