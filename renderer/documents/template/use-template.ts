/** A template while somebody works on it, and what happens when it is saved. */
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
import { type ChosenPdf, nameWithoutPdf, uploaded } from "../pdf/choose.tsx";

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

/** Null for a new one. */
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
  /** Of a new template; it goes along with the first save. */
  const [file, setFile] = useState<ChosenPdf | null>(null);
  const [isSaving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const { theirs, joinTheirs, takeTheirs, forgetTheirs } = useTheirs(form);
  /** In words, the fields that the last new file had no page for. */
  const [dropped, setDropped] = useState<string[]>([]);
  const nameDropped = (fields: SigningField[]) =>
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

  /** With what was typed since `sent`. */
  function goOnFrom(template: SigningTemplate, sent = values): TemplateValues {
    const saved = valuesOf(template);
    form.rebase(saved, sent);
    form.setOrigin(template.updated_at);
    forgetTheirs();
    return saved;
  }

  async function join(template: SigningTemplate) {
    joinTheirs(valuesOf(template), template.updated_at);
    if ("marks" in form.changed) set({ marks: onPages(values.marks, template.pages) });
    // It may be another file by now.
    setPdf(await apiClient.documents.templates.pdf(template.id));
  }

  async function working(work: () => Promise<void>, failed: string) {
    setSaving(true);
    setProblem(null);
    setDropped([]);
    try {
      await work();
    } catch (failure) {
      setProblem(cleanErrorMessage(failure, failed));
      const present = changedMeanwhile<SigningTemplate>(failure);
      if (present) await join(present).catch(() => {});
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
    await working(async () => {
      if (id) {
        goOnFrom(await update(id, name));
      } else if (file) {
        const made = await apiClient.documents.templates.create({
          ...body(name),
          file: uploaded(file),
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
    /** As far as they are known before it is opened. */
    pages: pdf === stored?.pdf ? stored?.template.pages : undefined,
    /** What was typed and placed is there again, but not the file that it belongs to. */
    lostFile: !id && !file && form.isDirty,
    isSaving,
    problem,
    theirs,
    dropped,
    save,
    takeTheirs,
    /** For a new template. What can't be signed is refused before anything is placed on it. */
    choose: (chosen: ChosenPdf) =>
      working(async () => {
        const { pages } = await apiClient.documents.check(uploaded(chosen));
        setFile(chosen);
        setPdf(chosen.data);
        set((now) => ({
          name: now.name.trim() ? now.name : nameWithoutPdf(chosen.name),
          marks: onPages(now.marks, pages),
        }));
        nameDropped(values.marks.fields.filter(({ page }) => !pages[page]));
      }, "Could not read the PDF."),
    replace: (chosen: ChosenPdf) =>
      working(async () => {
        if (!id) return;
        const saved = goOnFrom(await update(id, values.name.trim() || "Template"));
        const reply = await apiClient.documents.templates.replaceFile(id, uploaded(chosen));
        goOnFrom(reply.template, saved);
        setPdf(chosen.data);
        nameDropped(reply.dropped);
        toast.success(replacedWords(reply.dropped_fields));
      }, "Could not replace the PDF."),
    async remove() {
      if (!id) return;
      await working(async () => {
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
