import { useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { SigningTemplate } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { useForm } from "../../records/form/use-form.ts";
import { useSender } from "../../records/from-field.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { hasSignature, type Marks, NO_MARKS, onPages } from "../fields/marks.ts";
import { type ChosenPdf, nameWithoutPdf, toUpload } from "../pdf/choose.tsx";
import type { SendSetup } from "./page.tsx";
import {
  NO_CHOICE,
  requestFields,
  type SendValues,
  type SignerChoice,
  signerRoles,
} from "./values.ts";

const NOBODY: Marks = { roles: [], fields: [] };

const templateValues = (template: SigningTemplate | undefined) => ({
  templateId: template?.id ?? "",
  title: template?.name ?? "",
  message: template?.message ?? "",
});

export type SendState = ReturnType<typeof useSend>;

export function useSend(name: string, { templates, site, contact }: SendSetup, templateId: string) {
  const byId = (id: string) => templates.find((template) => template.id === id);
  const form = useForm<SendValues, null>({
    name,
    start: {
      ...templateValues(byId(templateId)),
      isOneOff: templates.length === 0,
      marks: NO_MARKS,
      ordered: true,
      signers: {},
      prefill: {},
    },
    origin: null,
  });
  const { values, set } = form;
  const sender = useSender(site.own_sender, "signing");
  const navigate = useNavigate();
  const [file, setFile] = useState<ChosenPdf | null>(null);
  const [isChecking, setChecking] = useState(false);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  const template = byId(values.templateId);
  const marks = values.isOneOff ? values.marks : (template ?? NOBODY);
  const [first] = signerRoles(marks);
  /** The contact for whom the page was opened signs first, unless the user chooses somebody else. */
  const signers: SendValues["signers"] =
    contact && first && !values.signers[first.key]
      ? { ...values.signers, [first.key]: { ...NO_CHOICE, contact } }
      : values.signers;

  async function send() {
    if (isSending) return;
    setProblem(null);
    try {
      const common = requestFields({ ...values, signers }, marks);
      const body = { ...common, ...sender.sendFields };
      setSending(true);
      const { roles, fields } = marks;
      const request = await apiClient.documents.requests.send(
        values.isOneOff && file
          ? { ...body, file: toUpload(file), roles, fields }
          : { ...body, template_id: values.templateId },
      );
      form.finish();
      if (site.reach !== "everybody") {
        toast.success("Ready to sign. Open each signer's link from here.");
      } else if (request.sent_at) toast.success("Sent for signing.");
      // If no email could be sent, the page of the document says why.
      navigate(`/documents/${request.id}`, { replace: true });
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, "Could not send."));
      setSending(false);
    }
  }

  return {
    values,
    set,
    site,
    sender,
    templates,
    marks,
    signers,
    file,
    isChecking,
    isSending,
    problem,
    isChosen: values.isOneOff ? file !== null : template !== undefined,
    maySend: values.isOneOff ? file !== null && hasSignature(marks) : template !== undefined,
    send,
    setSigner: (role: string, change: Partial<SignerChoice>) =>
      set(() => ({
        signers: { ...signers, [role]: { ...(signers[role] ?? NO_CHOICE), ...change } },
      })),
    chooseTemplate: (id: string) => set({ ...templateValues(byId(id)), prefill: {} }),
    /** Checks the PDF first, so that nobody places fields on one that can't be signed. */
    async chooseFile(chosen: ChosenPdf) {
      setChecking(true);
      setProblem(null);
      try {
        const { pages } = await apiClient.documents.check(toUpload(chosen));
        setFile(chosen);
        set((now) => ({
          title: now.title.trim() ? now.title : nameWithoutPdf(chosen.name),
          marks: onPages(now.marks, pages),
        }));
      } catch (failure) {
        setProblem(cleanErrorMessage(failure, "Could not read the PDF."));
      }
      setChecking(false);
    },
    switchTo(isOneOff: boolean) {
      setFile(null);
      set({ isOneOff, marks: NO_MARKS, prefill: {} });
    },
  };
}
