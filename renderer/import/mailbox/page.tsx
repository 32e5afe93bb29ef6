/** Finds people in the user's emails who aren't contacts yet, so that the user can add them. */
import { useState } from "react";
import { Link, useNavigate } from "react-router";
import type { EmailPeopleAddResult } from "../../../bridge/contract/import.ts";
import { apiClient } from "../../api/client.ts";
import { BackLink } from "../../records/page/back-link.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { buttonClass } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { PeopleList } from "./people.tsx";

export function ImportFromEmailPage() {
  const [added, setAdded] = useState<EmailPeopleAddResult | null>(null);
  return (
    <div className="flex min-h-full max-w-220 flex-col gap-5 px-(--content-inset) pt-4">
      <div className="flex flex-col gap-2">
        <BackLink to="/contacts?import=1" label="Import from a file instead" />
        <PageHeader
          title="People you've emailed"
          sub="The people in your connected email who aren't contacts yet. Tick who to add. People you wrote to are ticked for you; people who only wrote to you aren't, so newsletters stay out."
        />
      </div>
      {added ? <Outcome {...added} /> : <PeopleToAdd onAdded={setAdded} />}
    </div>
  );
}

function PeopleToAdd({ onAdded }: { onAdded: (result: EmailPeopleAddResult) => void }) {
  const load = useLoad(() => apiClient.emailPeople.list(), []);
  const navigate = useNavigate();
  if (load.state === "loading") return <p className="text-muted">Looking through your email…</p>;
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>{load.error}</FailureLine>;
  }
  const list = load.value;
  if (list.people.length > 0) return <PeopleList list={list} onAdded={onAdded} />;
  if (list.mailboxes === 0) {
    return (
      <EmptyState
        className="mx-0!"
        title="Connect your email first."
        hint="Once your mailbox is connected, Halvery copies your recent mail and this page lists the people in it."
        actionLabel="Connect email"
        onAction={() => navigate("/settings/emailIntegration")}
      />
    );
  }
  return (
    <EmptyState
      className="mx-0!"
      title="Nobody new to add."
      hint="Everyone in your recent email is already a contact. If you only just connected your mailbox, give it a few minutes to copy your mail, then look again."
    />
  );
}

function Outcome({ created, updated, linked }: EmailPeopleAddResult) {
  const updatedText = updated > 0 && `, ${updated.toLocaleString()} already there and updated`;
  return (
    <div role="status" className="rounded-lg border border-line p-5">
      <p className="text-lead">
        {countOf(created, "contact")} added{updatedText}.
      </p>
      {linked > 0 && (
        <p>{countOf(linked, "past email is", "past emails are")} now on their pages.</p>
      )}
      <p className="text-second">They're tagged "imported · from email" so you can find them.</p>
      <Link to="/contacts" className={`${buttonClass("accent")} mt-4`}>
        See contacts
      </Link>
    </div>
  );
}
