/** Edits the voicemail drops: recorded messages that the user can leave on voicemails with one click. */
import { Plus, Voicemail } from "lucide-react";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { useStopOnLeaving } from "../../records/calls/player.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { EmptyState } from "../../records/page-states.tsx";
import { SortableList, useSettingsData } from "../../settings/index.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { TextInput } from "../../ui/input.tsx";
import { PageHeader, SettingsSection } from "../../ui/page.tsx";
import { DefaultDrop } from "./default-drop.tsx";
import { DropRow } from "./row.tsx";

export function VoicemailDropsSettings() {
  const { data, change, state } = useSettingsData<VoicemailDrop[]>(
    async () => (await replyOrThrow(apiClient.voicemailDrops.list())).drops,
  );
  const { values, set, add, isAdding } = useAdding({ name: "" });
  useStopOnLeaving();

  const create = () =>
    add(({ name }) => {
      const itemName = name.trim() || "Untitled drop";
      return change(() => replyOrThrow(apiClient.voicemailDrops.create(itemName)), {
        failed: "Could not create the drop.",
        itemName,
      });
    });
  return (
    <>
      <PageHeader
        title="Voicemail drops"
        sub="Pre-recorded voicemails you trigger mid-call once you hear the beep. You choose when to play it — there's no automatic beep detection, so pressing it while someone is on the line plays the audio to them."
      />
      <SettingsSection title="How voicemail drops work">
        <ol className="ml-4 list-decimal text-second marker:text-muted">
          <li>Record a drop here (~10-20 sec is best — your pitch in voicemail format).</li>
          <li>
            From the dialer, call a contact normally. The cassette-tape <strong>Drop VM</strong>{" "}
            icon stays visible during the entire call.
          </li>
          <li>
            <strong>Wait for the beep.</strong> Once you hear the voicemail greeting end and the
            beep play, click the icon and pick a drop.
          </li>
          <li>Your end hangs up. The audio finishes playing into the contact's voicemail box.</li>
        </ol>
        <p className="mt-2 text-muted text-small">
          <strong>Timing matters.</strong> If you click the drop button while a live person is on
          the line, the audio plays to them — hang up immediately if that happens. The button
          doesn't auto-detect the beep; you decide when to hit it. Saves ~30 seconds per outreach
          call when you're working a list.
        </p>
      </SettingsSection>
      <SettingsSection title="Create a drop">
        <form
          className="mb-4 flex gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            void create();
          }}
        >
          <TextInput
            aria-label="Name of a new drop"
            placeholder="Name (e.g. Quick intro, Follow-up after demo)"
            maxLength={100}
            value={values.name}
            onChange={({ target }) => set({ name: target.value })}
          />
          <PrimaryButton icon={Plus} loading={isAdding} loadingLabel="Creating…">
            Create
          </PrimaryButton>
        </form>
        {state}
        {data && data.length > 0 && (
          <SortableList items={data}>
            {(drop) => <DropRow drop={drop} change={change} />}
          </SortableList>
        )}
        {data?.length === 0 && (
          <EmptyState
            variant="plain"
            icon={Voicemail}
            title="No voicemail drops yet"
            hint="Create one above, then record by phone or upload an audio file."
          />
        )}
      </SettingsSection>
      {data?.some(({ has_audio }) => has_audio) && <DefaultDrop drops={data} />}
    </>
  );
}
