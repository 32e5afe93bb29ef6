/** Contacts that may be the same person twice, and merging them. */
import { UsersRound } from "lucide-react";
import { useEffect, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { BackLink } from "../../records/page/back-link.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useNearness } from "../../ui/use-nearness.ts";
import { DuplicateGroupCard } from "./group-card.tsx";
import { dropMergedContacts } from "./groups.ts";

const DUPLICATES_INTRO =
  "Contacts that share an email address or a phone number. Pick the one to keep and merge: everything attached to the others moves onto it, its blank details are filled in (a different phone number becomes the second phone if that is blank; other phone numbers and email addresses go in a note), and the others are removed. They don't go to Recently deleted.";

export function DuplicatesPage() {
  const groups = useLoad(() => apiClient.contacts.duplicateGroups(), []);
  const [drawn, setDrawn] = useState(AT_ONCE);
  return (
    <div className="flex max-w-200 flex-col gap-5 px-(--content-inset) pt-4 pb-5">
      <div className="flex flex-col gap-2">
        <BackLink to="/contacts" label="Contacts" />
        <PageHeader title="Duplicates" sub={DUPLICATES_INTRO} />
      </div>
      {groups.state === "loading" && (
        <p role="status" className="text-muted">
          Looking for duplicates…
        </p>
      )}
      {groups.state === "failed" && (
        <EmptyState
          tone="error"
          variant="plain"
          title={`Could not look for duplicates: ${groups.error}`}
          actionLabel="Try again"
          onAction={groups.reload}
        />
      )}
      {groups.state === "there" && groups.value.length === 0 && (
        <EmptyState
          icon={UsersRound}
          variant="plain"
          title="No duplicates."
          hint="Every email address and phone number belongs to one contact."
        />
      )}
      {groups.state === "there" &&
        groups.value
          .slice(0, drawn)
          .map((group) => (
            <DuplicateGroupCard
              key={`${group.on} ${group.match}`}
              group={group}
              onMerged={(ids) => groups.change((all) => dropMergedContacts(all, ids))}
            />
          ))}
      {groups.state === "there" && groups.value.length > drawn && (
        <End key={drawn} onNear={() => setDrawn(drawn + AT_ONCE)} />
      )}
    </div>
  );
}

/** A list imported twice makes a thousand groups: too many to draw before somebody scrolls to them. */
const AT_ONCE = 20;

function End({ onNear }: { onNear: () => void }) {
  const { ref, isNear } = useNearness<HTMLDivElement>();
  useEffect(() => {
    if (isNear) onNear();
  }, [isNear]);
  return <div ref={ref} className="h-px" />;
}
