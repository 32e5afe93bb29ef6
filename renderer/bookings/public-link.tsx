/** Shows and changes the user's slug, which is part of all public links. */
import { Pencil } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { BookingSite } from "../../domain/api/calendar.ts";
import { apiClient } from "../api/client.ts";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { takeFocus } from "../ui/focus.ts";
import { TextInput } from "../ui/input.tsx";
import { SetupRow } from "./setup-row.tsx";

const TITLE = "Your public booking URL";

interface PublicLinkProps {
  site: BookingSite;
  /** Empty while it is loading, and until the user has one. */
  slug: string;
  onSaved: () => void;
}

export function PublicLink({ site, slug, onSaved }: PublicLinkProps) {
  const [draft, setDraft] = useState<string>();
  const [saving, setSaving] = useState(false);
  const close = () => setDraft(undefined);

  async function save() {
    const newSlug = draft?.trim().toLowerCase() ?? "";
    if (!newSlug || newSlug === slug) return close();
    if (!/^[a-z0-9][a-z0-9-]{2,31}$/.test(newSlug)) {
      return void toast.error("3-32 lowercase letters, numbers, or dashes.");
    }
    setSaving(true);
    const reply = await apiClient.meetingTypes.updateSlug(newSlug);
    setSaving(false);
    if (!reply.ok) return void toast.error(reply.message);
    toast.success("Public URL updated.");
    onSaved();
    close();
  }

  if (draft === undefined) {
    return (
      <SetupRow
        title={TITLE}
        action={
          <SecondaryButton size="sm" icon={Pencil} onClick={() => setDraft(slug)}>
            Change
          </SecondaryButton>
        }
        hint={
          'Anyone with the link can book — no sign-in needed. The "…" placeholder is replaced with each meeting type\'s slug.'
        }
      >
        <span className="min-w-0 font-mono [overflow-wrap:anywhere]">
          <span className="text-muted">{site.base_url}/book/</span>
          <strong className="font-semibold">{slug || "you"}</strong>
          <span className="text-muted">/…</span>
        </span>
      </SetupRow>
    );
  }
  return (
    <SetupRow
      title={TITLE}
      form={
        <form
          noValidate
          className="flex flex-wrap items-center gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            save();
          }}
        >
          <span className="min-w-0 font-mono text-muted [overflow-wrap:anywhere]">
            {site.base_url}/book/
          </span>
          <span className="min-w-30 flex-1">
            <TextInput
              ref={takeFocus}
              aria-label="Your part of the address"
              className="font-mono"
              placeholder="your-name"
              value={draft}
              onChange={(event) => setDraft(event.target.value.toLowerCase())}
              onKeyDown={(event) => event.key === "Escape" && close()}
            />
          </span>
          <PrimaryButton loading={saving}>Save</PrimaryButton>
          <SecondaryButton onClick={close}>Cancel</SecondaryButton>
        </form>
      }
    />
  );
}
