/** Creates and revokes the link that shows a document to its customer. */
import { Copy, Link2, Share2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { PublicLink } from "../../../domain/api/billing/documents.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import { SecondaryButton } from "../../ui/button.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { TextInput } from "../../ui/input.tsx";
import { Band } from "../../ui/page.tsx";
import { reachWords } from "../../ui/reach-note.tsx";

export function useShare(group: "invoices" | "quotes", id: string) {
  const [link, setLink] = useState<PublicLink | null>(null);

  async function share() {
    try {
      const made = await apiClient[group].publicLink(id);
      setLink(made);
      if (await copyToClipboard(made.url)) toast.success("Share link copied to your clipboard.");
      else toast("Share link ready — copy it below.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not create a share link"));
    }
  }
  async function revoke() {
    try {
      await apiClient[group].revokePublicLink(id);
      setLink(null);
      toast.success("Link revoked. Anyone holding it now sees nothing.");
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not revoke the link"));
    }
  }

  return {
    button: (
      <ToolbarButton
        icon={Share2}
        active={link !== null}
        title={`Copy a link the customer can open${group === "quotes" ? " and accept" : ""} without an account`}
        onClick={share}
      >
        Share
      </ToolbarButton>
    ),
    bar: link && <LinkBar link={link} onRevoke={revoke} />,
  };
}

function LinkBar({ link: { url, reach }, onRevoke }: { link: PublicLink; onRevoke: () => void }) {
  async function copy() {
    if (await copyToClipboard(url)) toast.success("Copied.");
    else toast.error("Could not copy — select the link and copy it manually.");
  }
  return (
    <Band>
      <span className="relative w-90 min-w-0">
        <Link2 size={14} className="absolute inset-y-0 left-2.5 my-auto text-second" />
        <TextInput
          readOnly
          aria-label="Share link"
          value={url}
          onFocus={({ target }) => target.select()}
          className="h-7! pl-8!"
        />
      </span>
      <SecondaryButton size="sm" icon={Copy} onClick={copy}>
        Copy
      </SecondaryButton>
      <SecondaryButton size="sm" onClick={onRevoke}>
        Stop sharing
      </SecondaryButton>
      {reach !== "everybody" && (
        <span className="text-warning">It opens {reachWords(reach)} only.</span>
      )}
    </Band>
  );
}
