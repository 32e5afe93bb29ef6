import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";

export async function listDrops(): Promise<VoicemailDrop[]> {
  const reply = await apiClient.voicemailDrops.list();
  return reply.ok ? reply.drops.filter(({ has_audio }) => has_audio) : [];
}

interface DropMenuProps {
  drops: readonly VoicemailDrop[];
  isBusy: boolean;
  onChoose: (id: string) => void;
}

export const DropMenu = ({ drops, isBusy, onChoose }: DropMenuProps) => (
  <>
    <h3 className="mb-1 font-medium text-second text-small">Drop voicemail</h3>
    <ul className="-mx-2">
      {drops.map(({ id, name }) => (
        <li key={id}>
          <button
            type="button"
            disabled={isBusy}
            onClick={() => onChoose(id)}
            className="min-h-8 w-full truncate rounded-md px-2 text-left hover:bg-fill disabled:opacity-40"
          >
            {name}
          </button>
        </li>
      ))}
    </ul>
    <p className="mt-1 text-muted text-small">
      Wait for the beep. Your side of the call ends, and they hear the message.
    </p>
  </>
);
