import { useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import type { SigningField, SigningTemplate } from "../../../domain/api/documents.ts";
import { SIGNING_FIELDS } from "../../../domain/signing.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { useForm } from "../../records/form/use-form.ts";
import { useTheirs } from "../../records/form/use-theirs.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { hasSignature, type Marks, NO_MARKS, onPages, signerName } from "../fields/marks.ts";
import { type ChosenPdf, nameWithoutPdf, toUpload } from "../pdf/choose.tsx";

export interface TemplateValues {
  name: string;
  message: string;
  marks: Marks;
}

const valuesOf = ({ name, message, roles, fields }: SigningTemplate): TemplateValues => ({
  name,
  message: message ?? "",
  marks: { roles, fields },
});

export interface StoredTemplate {
  template: SigningTemplate;
  pdf: Uint8Array;
}

export type TemplateState = ReturnType<typeof useTemplate>;

/** `stored` is null for a new template. */
export function useTemplate(stored: StoredTemplate | null) {
  const id = stored?.template.id;
  const form = useForm<TemplateValues, string | null>({
    name: `document-template ${id ?? "new"}`,
    start: stored ? valuesOf(stored.template) : { name: "", message: "", marks: NO_MARKS },
    origin: stored?.template.updated_at ?? null,
  });
  const { values, set } = form;
  const navigate = useNavigate();
  const [pdf, setPdf] = useState<Uint8Array | null>(stored?.pdf ?? null);
  /** The PDF of a new template, which the first save uploads. */
  const [file, setFile] = useState<ChosenPdf | null>(null);
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const { theirs, joinTheirs, takeTheirs, forgetTheirs } = useTheirs(form);
  /** Descriptions of the fields that were dropped because the new file has fewer pages. */
  const [dropped, setDropped] = useState<string[]>([]);
  const showDropped = (fields: SigningField[]) =>
    setDropped(fields.map((field) => nameOf(field, values.marks)));

  const body = (name: string) => ({
    name,
    message: values.message.trim() || null,
    ...values.marks,
  });
  const update = (id: string, name: string) =>
    apiClient.documents.templates.update(id, {
      ...body(name),
      updated_at: form.origin ?? "",
    });

  /** Continues from the stored template, but keeps what was typed since `sent`. */
  function continueFrom(template: SigningTemplate, sent = values): TemplateValues {
    const saved = valuesOf(template);
    form.rebase(saved, sent);
    form.setOrigin(template.updated_at);
    forgetTheirs();
    return saved;
  }

  async function mergeTheirs(template: SigningTemplate) {
    joinTheirs(valuesOf(template), template.updated_at);
    if ("marks" in form.changed) set({ marks: onPages(values.marks, template.pages) });
    // A colleague may have replaced the file, too.
    setPdf(await apiClient.documents.templates.pdf(template.id));
  }

  async function runSaving(work: () => Promise<void>, failed: string) {
    setSaving(true);
    setProblem(null);
    setDropped([]);
    try {
      await work();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, failed));
      const present = changedMeanwhile<SigningTemplate>(failure);
      if (present) await mergeTheirs(present).catch(() => {});
    }
    setSaving(false);
  }

  async function save() {
    const name = values.name.trim();
    if (!name) return void toast.error("Give the template a name.");
    if (!hasSignature(values.marks)) {
      return void toast.error(
        'Add at least one signature field — pick "Signature" and click where it goes.',
      );
    }
    await runSaving(async () => {
      if (id) {
        continueFrom(await update(id, name));
      } else if (file) {
        const made = await apiClient.documents.templates.create({
          ...body(name),
          file: toUpload(file),
        });
        form.finish();
        navigate(`/documents/templates/${made.id}`, { replace: true });
      }
      toast.success("Template saved.");
    }, "Could not save.");
  }

  return {
    id,
    values,
    set,
    pdf,
    /** The sizes of the stored pages, known before the PDF is opened. */
    pages: pdf === stored?.pdf ? stored?.template.pages : undefined,
    /** True after a restart, which restores the values, but not the file that they belong to. */
    lostFile: !id && !file && form.isDirty,
    isSaving,
    problem,
    theirs,
    dropped,
    save,
    takeTheirs,
    /** Only for new templates. Checks the PDF first, so that nobody places fields on one that can't be signed. */
    choose: (chosen: ChosenPdf) =>
      runSaving(async () => {
        const { pages } = await apiClient.documents.check(toUpload(chosen));
        setFile(chosen);
        setPdf(chosen.data);
        set((now) => ({
          name: now.name.trim() ? now.name : nameWithoutPdf(chosen.name),
          marks: onPages(now.marks, pages),
        }));
        showDropped(values.marks.fields.filter(({ page }) => !pages[page]));
      }, "Could not read the PDF."),
    replace: (chosen: ChosenPdf) =>
      runSaving(async () => {
        if (!id) return;
        const saved = continueFrom(await update(id, values.name.trim() || "Template"));
        const reply = await apiClient.documents.templates.replaceFile(id, toUpload(chosen));
        continueFrom(reply.template, saved);
        setPdf(chosen.data);
        showDropped(reply.dropped);
        toast.success(replacedWords(reply.dropped_fields));
      }, "Could not replace the PDF."),
    async remove() {
      if (!id) return;
      await runSaving(async () => {
        await apiClient.documents.templates.remove(id);
        form.finish();
        navigate("/documents?tab=templates");
      }, "Could not delete the template.");
    },
  };
}

const nameOf = ({ label, type, role, page }: SigningField, { roles }: Marks) =>
  `${label || SIGNING_FIELDS[type].label} (${signerName(roles, role)}, page ${page + 1})`;

function replacedWords(dropped: number): string {
  if (dropped === 0) return "PDF replaced. Check the fields still sit in the right places.";
  const were = dropped === 1 ? "was" : "were";
  return `PDF replaced. ${countOf(dropped, "field")} ${were} on a page the new file doesn't have, and ${were} removed.`;
}
