import { useRef, useState } from "react";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { insertText } from "../../records/messages/insert-text.ts";
import type { Change } from "../../settings/index.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { TextArea } from "../../ui/input.tsx";
import { EXPRESSIVE_TAGS, taggedText } from "./voice-tags.ts";

const MAX_LENGTH = 2_000;

interface AiVoiceProps {
  drop: VoicemailDrop;
  change: Change<VoicemailDrop[]>;
  onDone: () => void;
}

export function AiVoice({ drop, change, onDone }: AiVoiceProps) {
  const [script, setScript] = useState(drop.script_text ?? "");
  const [isSpeaking, setSpeaking] = useState(false);
  const area = useRef<HTMLTextAreaElement>(null);

  async function generate() {
    setSpeaking(true);
    const isStored = await change(
      () => replyOrThrow(apiClient.voicemailDrops.generateIlvy(drop.id, script.trim())),
      { done: "Voicemail generated.", failed: "It could not be spoken." },
    );
    setSpeaking(false);
    if (isStored) onDone();
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void generate();
      }}
      className="mt-3 rounded-md bg-quiet p-3"
    >
      <p className="mb-2 text-second">
        Type what you want her to say. Generating overwrites any existing audio for this drop.
      </p>
      <TextArea
        ref={area}
        autoFocus
        rows={5}
        maxLength={MAX_LENGTH}
        aria-label="Script"
        placeholder="[warm] Hi, this is Ilvy from [Your business]. Sorry I missed you — [chuckles] you know how it goes. Give us a call back when you have a sec."
        value={script}
        onChange={({ target }) => setScript(target.value)}
      />
      <p className="mt-2 text-muted text-small">
        Tap a tag to insert it. Wrap a phrase like <code>[whispers] hush [/whispers]</code> to keep
        the effect contained.
      </p>
      <div className="mt-1 flex flex-wrap gap-1">
        {EXPRESSIVE_TAGS.map(([tag, example]) => (
          <button
            key={tag}
            type="button"
            title={example}
            // Keeps the selection in the script.
            onPointerDown={(event) => event.preventDefault()}
            onClick={() =>
              area.current && insertText(area.current, taggedText(area.current, tag), setScript)
            }
            className="h-5.5 rounded-sm bg-fill px-1.5 text-[11.5px] hover:bg-pressed"
          >
            {tag}
          </button>
        ))}
      </div>
      <div className="mt-3 flex items-center gap-2">
        <span className="flex-1 text-muted text-small">
          {script.length.toLocaleString()} / {MAX_LENGTH.toLocaleString()}. ElevenLabs charges your
          account for it.
        </span>
        <SecondaryButton size="sm" onClick={onDone}>
          Close
        </SecondaryButton>
        <PrimaryButton
          size="sm"
          disabled={!script.trim()}
          loading={isSpeaking}
          loadingLabel="Generating…"
        >
          {drop.has_audio ? "Re-generate" : "Generate"}
        </PrimaryButton>
      </div>
    </form>
  );
}
