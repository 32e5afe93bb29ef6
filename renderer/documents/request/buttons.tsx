/** The buttons for the whole document. */
import { Ban, BellRing, FileBadge, FileCheck, FileText, Trash2 } from "lucide-react";
import { useNavigate } from "react-router";
import type { SigningRequest } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { ToolbarButton } from "../../records/list/buttons.tsx";
import type { Actions } from "../../records/page/use-actions.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { confirm } from "../../ui/confirm.ts";
import { showUndoToast } from "../../ui/toast.tsx";

interface RequestButtonsProps {
  request: SigningRequest & { has_signed_file: boolean };
  actions: Actions;
  /** Whether signers elsewhere can open their links. */
  isReached: boolean;
}

export function RequestButtons({ request, actions, isReached }: RequestButtonsProps) {
  const { id, title, status, has_signed_file } = request;
  const { openOriginal, openSigned, openCertificate, remind } = apiClient.documents.requests;
  const navigate = useNavigate();
  const isBusy = actions.running !== null;

  async function cancel() {
    const isSure = await confirm({
      title: "Cancel this document?",
      body: "The signing links stop working. Anyone who already signed keeps their email.",
      confirmLabel: "Cancel document",
      cancelLabel: "Keep it",
    });
    if (!isSure) return;
    await actions.run("void", () => apiClient.documents.requests.void(id), "Document cancelled.");
  }
  async function remove() {
    const isSure = await confirm({
      title: "Remove this document from the list?",
      body:
        status === "completed"
          ? "Download the signed copy first if you need it."
          : "It is closed; this just hides it.",
      confirmLabel: "Remove",
    });
    if (!isSure) return;
    await actions.run("remove", async () => {
      await apiClient.documents.requests.remove(id);
      navigate("/documents", { replace: true });
      showUndoToast("Removed from the list.", async () => {
        await apiClient.documents.requests.show(id);
        navigate(`/documents/${id}`);
      });
    });
  }

  return (
    <>
      {status === "sent" ? (
        <>
          <ToolbarButton
            icon={Ban}
            title="Cancel it: the signing links stop working"
            disabled={isBusy}
            onClick={cancel}
          >
            Cancel
          </ToolbarButton>
          {isReached && (
            <ToolbarButton
              icon={BellRing}
              title="Remind everybody whose turn it is"
              disabled={isBusy}
              onClick={() => actions.run("remind", () => remind(id), "Reminder sent.")}
            >
              Send a reminder
            </ToolbarButton>
          )}
        </>
      ) : (
        <ToolbarButton
          icon={Trash2}
          title="Remove it from the list"
          disabled={isBusy}
          onClick={remove}
        >
          Remove
        </ToolbarButton>
      )}
      <ToolbarButton
        icon={FileText}
        title="Open the PDF as it was sent"
        onClick={() => actions.run("open", () => openOriginal(id, title))}
      >
        View as sent
      </ToolbarButton>
      {has_signed_file && (
        <>
          <ToolbarButton
            icon={FileBadge}
            title="Open the certificate: who signed, when and from where"
            onClick={() => actions.run("open", () => openCertificate(id, title))}
          >
            Open certificate
          </ToolbarButton>
          <PrimaryButton
            type="button"
            icon={FileCheck}
            onClick={() => actions.run("open", () => openSigned(id, title))}
          >
            Open signed PDF
          </PrimaryButton>
        </>
      )}
    </>
  );
}
