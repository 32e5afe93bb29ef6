import { useState } from "react";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { apiClient } from "../../api/client.ts";
import { PlayButton } from "../../records/calls/play-button.tsx";
import { Wave } from "../../records/calls/wave.tsx";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { type Change, RowForm, RowFormTextButtons } from "../../settings/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { TextArea } from "../../ui/input.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useCloseGuard } from "../../ui/use-close-guard.ts";
import { soundAt } from "../sounds/chosen-sound.ts";
import { RecordDialog } from "../sounds/record-dialog.tsx";
import { UploadSoundButton } from "../sounds/upload-button.tsx";

const MAX_LENGTH = 500;
const MAX_BYTES = 500 * 1024;
const DEFAULT_TEXT =
  "Sorry, we couldn't reach the recipient. Please leave a message after the tone.";

interface VoicemailGreetingProps {
  number: TwilioNumber;
  change: Change<TwilioNumber[]>;
}

export function VoicemailGreeting({ number, change }: VoicemailGreetingProps) {
  const { id, voicemail_greeting_text: text, voicemail_greeting_url: recording } = number;
  const [open, setOpen] = useState<"text" | "phone" | null>(null);

  async function remove() {
    const sure = await confirm({
      title: "Remove the recorded greeting?",
      body: "The default text greeting will play instead.",
      confirmLabel: "Remove",
    });
    if (!sure) return;
    await change(() => apiClient.twilio.numbers.clearGreetingAudio(id), {
      done: "Greeting removed.",
      failed: "Failed to remove",
    });
  }

  return (
    <section aria-label="Voicemail greeting" className="rounded-md bg-quiet p-3">
      <h3 className="mb-1 flex items-center gap-2 font-medium">
        Voicemail greeting
        <StatusPill tone={recording ? "success" : "neutral"}>
          {recording ? "● Custom recording" : text ? "Text-to-speech" : "Default"}
        </StatusPill>
      </h3>
      {open === "text" ? (
        <GreetingText
          initial={text}
          onClose={() => setOpen(null)}
          onSave={(save) =>
            change(
              () =>
                save(({ voicemail_greeting_text: next = text, before }) =>
                  apiClient.twilio.numbers.updateGreetingText(id, {
                    voicemail_greeting_text: next?.trim() || null,
                    before: { voicemail_greeting_text: text, ...before },
                  }),
                ),
              { done: "Voicemail greeting saved.", failed: "Failed to save greeting" },
            )
          }
        />
      ) : (
        <>
          {recording ? (
            <div className="flex items-center gap-3 py-1">
              <PlayButton {...soundAt(recording)} noun="greeting" />
              <Wave of={recording} />
            </div>
          ) : (
            <p className="text-second">{text ? `“${text}”` : `Default: “${DEFAULT_TEXT}”`}</p>
          )}
          <div className="mt-2 flex flex-wrap gap-2">
            {!recording && (
              <SecondaryButton size="sm" onClick={() => setOpen("text")}>
                Edit text
              </SecondaryButton>
            )}
            <SecondaryButton size="sm" onClick={() => setOpen("phone")}>
              {recording ? "Re-record" : "Record by phone"}
            </SecondaryButton>
            {recording ? (
              <SecondaryButton size="sm" onClick={remove}>
                Remove
              </SecondaryButton>
            ) : (
              <UploadSoundButton
                maxBytes={MAX_BYTES}
                tooLarge={(size) =>
                  `File too large (${Math.round(size / 1024)} KB). Limit is 500 KB.`
                }
                onChoose={(read) =>
                  change(
                    async () => {
                      const { base64, type } = await read();
                      await apiClient.twilio.numbers.uploadGreetingAudio(id, base64, type);
                    },
                    { done: "Voicemail greeting uploaded.", failed: "Upload failed" },
                  )
                }
              >
                Upload audio file
              </UploadSoundButton>
            )}
          </div>
        </>
      )}
      {open === "phone" && (
        <RecordDialog
          title="Record voicemail greeting"
          start={async (phone) => void (await apiClient.twilio.numbers.recordGreeting(id, phone))}
          hasArrived={async () => {
            const all = await apiClient.twilio.numbers.list();
            const now = all.find((existing) => existing.id === id)?.voicemail_greeting_url;
            return Boolean(now) && now !== recording;
          }}
          onRecorded={() => void change(async () => {}, { failed: "" })}
          onClose={() => setOpen(null)}
        />
      )}
    </section>
  );
}

interface GreetingTextProps {
  initial: string | null;
  onClose: () => void;
  onSave: (save: SaveFields<Pick<TwilioNumber, "voicemail_greeting_text">>) => Promise<boolean>;
}

function GreetingText({ initial, onClose, onSave }: GreetingTextProps) {
  const { values, set, save } = useFields({ voicemail_greeting_text: initial });
  const text = values.voicemail_greeting_text ?? "";
  const { formProps, close } = useCloseGuard(onClose);
  return (
    <div {...formProps}>
      <RowForm onSubmit={() => onSave(save)} onClose={onClose} onEscape={close}>
        <TextArea
          autoFocus
          rows={3}
          maxLength={MAX_LENGTH}
          aria-label="Greeting"
          placeholder="Hi, you've reached this number. Please leave a message after the tone."
          value={text}
          onChange={({ target }) => set({ voicemail_greeting_text: target.value })}
        />
        <span className="flex-1 text-muted text-small">
          {text.length}/{MAX_LENGTH} · Read by a synthetic American voice. Greetings in other
          languages are better recorded.
        </span>
        <RowFormTextButtons onCancel={close} />
      </RowForm>
    </div>
  );
}
