import { Copy, MailX, Trash2 } from "lucide-react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { isNewsletter } from "../status.tsx";
import { useEditor } from "./use-editor.ts";

export const listOf = (campaign: Parameters<typeof isNewsletter>[0]) =>
  isNewsletter(campaign)
    ? { to: "/campaigns/newsletters", name: "newsletters" }
    : { to: "/campaigns", name: "campaigns" };

export function Actions() {
  const { campaign, saveNow, forget } = useEditor();
  const { id, channel, send_mode, send_started_at } = campaign;
  const navigate = useNavigate();

  async function copy(what: "duplicate" | "resendToNonOpeners", done: string, failed: string) {
    try {
      await saveNow();
      const { campaign: made } = await apiClient.campaigns[what](id);
      toast(done);
      navigate(`/campaigns/${made.id}`);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
  }
  async function remove() {
    const isSure = await confirmDelete({
      title: "Delete campaign?",
      body: "Soft-deletes the campaign. Sent recipient history is preserved for reporting.",
      deleting: { kind: "campaigns", ids: [id] },
      force: true,
    });
    if (!isSure) return;
    try {
      await apiClient.campaigns.delete(id);
      forget();
      toast("Campaign deleted.");
      navigate(listOf(campaign).to);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Delete failed."));
    }
  }

  return (
    <div className="flex flex-wrap gap-2">
      {channel === "email" && send_mode !== "drip" && send_started_at && (
        <SecondaryButton
          icon={MailX}
          title="Some mail apps open every email automatically, so opens are approximate and this list can be smaller than the real number of non-openers."
          onClick={() =>
            copy(
              "resendToNonOpeners",
              "Draft created for the people who did not open it. Change the subject, then send.",
              "Could not create the resend.",
            )
          }
        >
          Resend to non-openers
        </SecondaryButton>
      )}
      <SecondaryButton
        icon={Copy}
        onClick={() => copy("duplicate", "Campaign duplicated.", "Duplicate failed.")}
      >
        Duplicate
      </SecondaryButton>
      <SecondaryButton danger icon={Trash2} onClick={remove}>
        Delete
      </SecondaryButton>
    </div>
  );
}
