import { Mic, Pencil, Sparkles, Trash2, Upload } from "lucide-react";
import { useState } from "react";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { PlayButton } from "../../records/calls/play-button.tsx";
import { Wave } from "../../records/calls/wave.tsx";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import { type Change, RowForm, RowFormButtons, RowTool } from "../../settings/index.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { soundAt } from "../sounds/chosen-sound.ts";
import { RecordDialog } from "../sounds/record-dialog.tsx";
import { UploadSoundButton } from "../sounds/upload-button.tsx";
import { AiVoice } from "./ai-voice.tsx";

const MAX_BYTES = 6 * 1024 * 1024;

interface DropRowProps {
  drop: VoicemailDrop;
  change: Change<VoicemailDrop[]>;
}

export function DropRow({ drop, change }: DropRowProps) {
  const { id, name, has_audio: hasSound, audio_url: address, duration_ms: length } = drop;
  const [open, setOpen] = useState<"name" | "phone" | "voice" | null>(null);
  const close = () => setOpen(null);

  async function remove() {
    const sure = await confirmDelete({
      title: "Delete voicemail drop?",
      body: `“${name}” will be removed. This can't be undone.`,
    });
    if (!sure) return;
    await change(() => replyOrThrow(apiClient.voicemailDrops.delete(id)), {
      done: `Deleted “${name}”.`,
      deletes: { kind: "voicemail_drops", id },
      failed: "Delete failed",
    });
  }
  if (open === "name") {
    return (
      <NameForm
        initial={name}
        onClose={close}
        onSave={(save) =>
          change(
            () =>
              save(async ({ name: next = name, before }) => {
                const { rename } = apiClient.voicemailDrops;
                return (await replyOrThrow(rename(id, next.trim(), before.name ?? name))).drop;
              }),
            { failed: "Rename failed" },
          )
        }
      />
    );
  }
  const source = drop.source === "ilvy_tts" ? "AI voice" : "Your voice";
  return (
    <div className="min-w-0 flex-1 py-2.5">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        {address && <PlayButton {...soundAt(address)} noun={name} />}
        <div className="min-w-40 flex-1">
          <div className="truncate font-medium">{name}</div>
          <div className="flex items-center gap-2 text-muted text-small">
            {hasSound ? (
              [length && `${Math.round(length / 1_000)} s`, source].filter(Boolean).join(" · ")
            ) : (
              <StatusPill tone="warning">No audio</StatusPill>
            )}
          </div>
        </div>
        <span className="flex items-center">
          <RowTool icon={Pencil} label="Rename" onClick={() => setOpen("name")} />
          <RowTool icon={Trash2} label="Delete" onClick={remove} />
        </span>
        <div className="flex flex-wrap gap-2">
          <SecondaryButton size="sm" icon={Mic} onClick={() => setOpen("phone")}>
            {hasSound ? "Re-record" : "Record by phone"}
          </SecondaryButton>
          <UploadSoundButton
            icon={Upload}
            maxBytes={MAX_BYTES}
            tooLarge={() => "Audio file too large — keep it under 6 MB."}
            onChoose={(read) =>
              change(
                async () => {
                  const { base64, type } = await read();
                  const audio = { audio_b64: base64, audio_mime: type };
                  await replyOrThrow(apiClient.voicemailDrops.upload(id, audio));
                },
                { done: "Audio uploaded.", failed: "Upload failed" },
              )
            }
          >
            Upload
          </UploadSoundButton>
          <SecondaryButton
            size="sm"
            icon={Sparkles}
            aria-expanded={open === "voice"}
            onClick={() => setOpen(open === "voice" ? null : "voice")}
          >
            AI voice
          </SecondaryButton>
        </div>
      </div>
      {address && (
        <div className="mt-2 empty:hidden">
          <Wave of={address} />
        </div>
      )}
      {open === "voice" && <AiVoice drop={drop} change={change} onDone={close} />}
      {open === "phone" && (
        <RecordDialog
          title={`Record “${name}”`}
          start={async (phone) =>
            void (await replyOrThrow(apiClient.voicemailDrops.startRecord(id, phone)))
          }
          hasArrived={async () => {
            const { drops } = await replyOrThrow(apiClient.voicemailDrops.list());
            const now = drops.find((existing) => existing.id === id)?.audio_url;
            return Boolean(now) && now !== address;
          }}
          onRecorded={() => void change(async () => {}, { failed: "" })}
          onClose={close}
        />
      )}
    </div>
  );
}

interface NameFormProps {
  initial: string;
  onSave: (save: SaveFields<{ name: string }>) => Promise<boolean>;
  onClose: () => void;
}

function NameForm({ initial, onSave, onClose }: NameFormProps) {
  const { values, set, save } = useFields({ name: initial });
  const name = values.name.trim();
  return (
    <RowForm onSubmit={() => name === "" || name === initial || onSave(save)} onClose={onClose}>
      <TextInput
        autoFocus
        aria-label="Name"
        maxLength={100}
        value={values.name}
        onChange={({ target }) => set({ name: target.value })}
        className="max-w-80"
      />
      <RowFormButtons onCancel={onClose} />
    </RowForm>
  );
}
