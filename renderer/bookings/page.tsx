import { CalendarCheck, CalendarPlus, FileUp, Plus } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { MeetingType } from "../../domain/api/calendar.ts";
import { apiClient } from "../api/client.ts";
import { bridge } from "../api/forward.ts";
import { replyOrThrow } from "../api/reply-or-throw.ts";
import { BookMeetingDialog } from "../calendar/index.ts";
import { EmptyState, PageAwaited } from "../records/page-states.tsx";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { Card } from "../ui/card.tsx";
import { confirm } from "../ui/confirm.ts";
import { countOf } from "../ui/counts.ts";
import { PageHeader } from "../ui/page.tsx";
import { useLoad } from "../ui/use-load.ts";
import { MeetingTypeEditor } from "./editor/dialog.tsx";
import { CalendlyImportDialog } from "./import/dialog.tsx";
import { PublicLink } from "./public-link.tsx";
import { BookingSender } from "./sender.tsx";
import { SiteNotes } from "./site-notes.tsx";
import { TypeRow } from "./type-row.tsx";
import { ZoomConnection } from "./zoom.tsx";

/**
 * The meeting type that the dialog is about, or null for a new type, or for a meeting whose type is still to be chosen.
 */
type OpenDialog =
  { kind: "editor" | "book"; type: MeetingType | null } | { kind: "import" } | undefined;

export function BookingsPage() {
  const load = useLoad(() => replyOrThrow(apiClient.meetingTypes.list()), []);
  // Reloaded after each change, because the user gets a slug with the first active meeting type.
  const session = useLoad(() => bridge.auth.getActiveSession(), []);
  const slug = (session.state === "loaded" && session.value?.user.slug) || "";
  const [dialog, setDialog] = useState<OpenDialog>();
  const close = () => setDialog(undefined);
  const { site, items: types } = load.state === "loaded" ? load.value : { items: [] };

  const change = (id: string, edit: (type: MeetingType) => MeetingType[]) => {
    if (load.state !== "loaded") return;
    load.change(({ items, ...reply }) => ({
      ...reply,
      items: items.flatMap((type) => (type.id === id ? edit(type) : [type])),
    }));
  };

  async function pause({ id }: MeetingType, is_active: boolean) {
    const show = (on: boolean) => change(id, (type) => [{ ...type, is_active: on ? 1 : 0 }]);
    show(is_active);
    const reply = await apiClient.meetingTypes.update(id, {
      is_active,
      before: { is_active: !is_active },
    });
    if (reply.ok) {
      change(id, () => [reply.item]);
      return session.reload();
    }
    // Only reset this type, because others may have changed in the meantime.
    show(!is_active);
    toast.error(reply.message);
  }

  async function remove({ id, name }: MeetingType) {
    const sure = await confirm({
      title: `Delete "${name}"?`,
      body: "Existing booked appointments stay; future bookings will be disabled.",
      confirmLabel: "Delete",
    });
    if (!sure) return;
    const reply = await apiClient.meetingTypes.delete(id);
    if (!reply.ok) return void toast.error(reply.message);
    change(id, () => []);
    toast.success(`Deleted "${name}".`);
  }

  return (
    <div className="max-w-180 px-(--content-inset) py-5">
      <PageHeader
        title="Bookings"
        sub="Public links people use to book time with you. Bookers get a confirmation email and email reminders, from the address you choose below; texts too when they give a mobile number and you have a number to text from."
      />
      {site && (
        <>
          <Card className="mt-4">
            <PublicLink site={site} slug={slug} onSaved={() => session.reload()} />
            <ZoomConnection />
            <BookingSender site={site} onChanged={load.reload} />
          </Card>
          <SiteNotes site={site} />
        </>
      )}

      <div className="mt-5 mb-3 flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-lead">
          {load.state === "loaded" ? countOf(types.length, "meeting type") : "Meeting types"}
        </h2>
        <SecondaryButton
          icon={FileUp}
          title="Bring your Calendly event types, invitees and bookings in from its export"
          onClick={() => setDialog({ kind: "import" })}
        >
          Import from Calendly
        </SecondaryButton>
        <PrimaryButton
          data-new-action
          type="button"
          icon={CalendarPlus}
          onClick={() => setDialog({ kind: "book", type: null })}
        >
          Book a meeting
        </PrimaryButton>
        <SecondaryButton icon={Plus} onClick={() => setDialog({ kind: "editor", type: null })}>
          New meeting
        </SecondaryButton>
      </div>

      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <PageAwaited load={load} />}
      {load.state === "loaded" && types.length === 0 && (
        <EmptyState
          icon={CalendarCheck}
          variant="plain"
          title="No meeting types yet."
          hint="One says how long a meeting takes, when you're free, and what you ask."
          actionLabel="Create the first one"
          onAction={() => setDialog({ kind: "editor", type: null })}
        />
      )}
      {site && types.length > 0 && (
        <ul className="rounded-lg border border-line">
          {types.map((type) => (
            <TypeRow
              key={type.id}
              type={type}
              site={site}
              slug={slug}
              onPause={(on) => pause(type, on)}
              onBook={() => setDialog({ kind: "book", type })}
              onEdit={() => setDialog({ kind: "editor", type })}
              onDelete={() => remove(type)}
            />
          ))}
        </ul>
      )}

      {dialog?.kind === "editor" && (
        <MeetingTypeEditor
          type={dialog.type}
          slug={slug}
          onClose={close}
          onSaved={() => {
            close();
            load.reload();
            session.reload();
          }}
        />
      )}
      {dialog?.kind === "import" && (
        <CalendlyImportDialog onClose={close} onImported={load.reload} />
      )}
      <BookMeetingDialog
        open={dialog?.kind === "book"}
        onClose={close}
        meetingTypeId={dialog?.kind === "book" ? dialog.type?.id : undefined}
      />
    </div>
  );
}
