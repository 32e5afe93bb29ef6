/** Shows who gets a campaign, and how many contacts that is now. */
import { Fragment, useState } from "react";
import type { AudiencePerson } from "../../../../domain/api/campaigns/audience.ts";
import { apiClient } from "../../../api/client.ts";
import { Avatar } from "../../../ui/avatar.tsx";
import { CardAction, SideCard } from "../../../ui/card.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { ColourDot } from "../../../ui/pill.tsx";
import { type Load, useLoad } from "../../../ui/use-load.ts";
import { firstChannel } from "../message/open-message.ts";
import { useEditor } from "../use-editor.ts";
import { AddContactsByName } from "./by-name.tsx";
import { useStatuses } from "./chips.tsx";
import { ChooseAudience } from "./choose.tsx";
import { readAudience } from "./filter.ts";

export type Reach = Load<{ count: number; sample: AudiencePerson[] }>;

export function useReach(): Reach {
  const { campaign, draft } = useEditor();
  const { audience_filter: filter } = campaign;
  const channel = firstChannel(campaign, draft);
  return useLoad(
    async () =>
      filter ? apiClient.campaigns.previewAudience(filter, channel) : { count: 0, sample: [] },
    [JSON.stringify(filter), channel],
  );
}

export function AudiencePart({ reach }: { reach: Reach }) {
  const { campaign, editable } = useEditor();
  // For a finished campaign, the statistics tell who got it.
  const canStillReach = editable || campaign.status === "sending";
  const [isChoosing, setChoosing] = useState(false);
  const statuses = useStatuses();
  return (
    <SideCard
      title="Audience"
      action={
        editable &&
        !isChoosing && (
          <CardAction onClick={() => setChoosing(true)} className="text-ink!">
            Change audience
          </CardAction>
        )
      }
    >
      <AudienceInWords statuses={statuses} />
      {isChoosing && (
        <div className="my-3">
          <ChooseAudience statuses={statuses} onClose={() => setChoosing(false)} />
        </div>
      )}
      {canStillReach && <ReachInWords reach={reach} />}
      <div className="mt-2.5 border-line border-t pt-3 empty:hidden">
        <AddContactsByName />
      </div>
    </SideCard>
  );
}

function AudienceInWords({ statuses }: { statuses: ReturnType<typeof useStatuses> }) {
  const { campaign } = useEditor();
  const { mode, tags, statuses: ids } = readAudience(campaign.audience_filter);
  const isSecondTry = campaign.audience_filter?.all?.some(({ type }) => type === "campaign");
  if (mode === "status") {
    return (
      <p className="text-second">
        Status:{" "}
        {ids.map((id, index) => {
          const status = statuses?.find((candidate) => candidate.id === id);
          return (
            <Fragment key={id}>
              {index > 0 && " or "}
              {status && (
                <span className="mr-1.5 ml-0.5">
                  <ColourDot color={status.color ?? "var(--muted)"} />
                </span>
              )}
              {statuses ? (status?.name ?? "a deleted status") : "…"}
            </Fragment>
          );
        })}
      </p>
    );
  }
  const words = {
    all: "All contacts",
    tag: `Tagged ${tags.join(" or ")}`,
    named: "Only the contacts named below",
    none: "No audience chosen yet. Pick one before sending.",
    custom: isSecondTry
      ? "Who got the first email and didn't open it"
      : "Custom rules (set from a template, the API or an AI assistant)",
  };
  return <p className="text-second">{words[mode]}</p>;
}

const nameOf = ({ first_name, last_name, email, phone }: AudiencePerson) =>
  [first_name, last_name].filter(Boolean).join(" ") || email || phone || "Unnamed";

function ReachInWords({ reach }: { reach: Reach }) {
  if (reach.state === "failed") {
    return <FailureLine onRetry={reach.reload}>Couldn’t count them ({reach.error}).</FailureLine>;
  }
  if (reach.state === "loading") return <p className="mt-2 h-6 text-muted">Calculating…</p>;
  const { count, sample } = reach.value;
  return (
    <>
      <div className="mt-2 flex items-center gap-2">
        <span className="font-semibold text-[21px]/6">{count.toLocaleString()}</span>
        <span className="flex-1">
          {count === 1 ? "contact will receive this" : "contacts will receive this"}
        </span>
        <span className="flex gap-0.5">
          {sample.slice(0, count).map((person) => (
            <Avatar
              key={nameOf(person)}
              size={24}
              firstName={person.first_name || (person.last_name ? "" : nameOf(person))}
              lastName={person.last_name}
            />
          ))}
        </span>
      </div>
      {sample.length > 0 && (
        <p className="mt-1 truncate text-second text-small">
          Sample: {sample.map(nameOf).join(", ")}
          {count > sample.length && ", …"}
        </p>
      )}
    </>
  );
}
