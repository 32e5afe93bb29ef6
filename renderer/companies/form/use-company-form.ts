/** What happens when a company's form is saved: first the company, then whoever joins or leaves it. */
import { useState } from "react";
import { toast } from "sonner";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { CompanyFields } from "../../../domain/api/companies.ts";
import { formerly } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { useForm } from "../../records/form/use-form.ts";
import { type PickedContact, pickedContact } from "../../records/picks.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

export interface CompanyTexts {
  name: string;
  industry: string;
  website: string;
  city: string;
  notes: string;
}

interface CompanyValues extends CompanyTexts {
  people: PickedContact[];
}

interface CompanyFormOptions {
  company: CompanyDetail | null;
  onSaved: () => void;
  onClose: () => void;
}

export function useCompanyForm({ company, onSaved, onClose }: CompanyFormOptions) {
  const form = useForm<CompanyValues, CompanyDetail | null>({
    name: `company ${company?.id ?? "new"}`,
    start: companyValues(company),
    origin: company,
  });
  const { values, changed, origin } = form;
  const [saving, setSaving] = useState(false);
  /** What others have saved in fields that were changed here too. */
  const [theirs, setTheirs] = useState<Partial<CompanyFields>>({});

  async function submit() {
    if (!values.name.trim() || saving) return;
    const before = companyValues(origin).people;
    const added = without(values.people, before);
    const removed = without(before, values.people);
    if (!(await mayReassign(added, origin?.id))) return;
    setSaving(true);
    try {
      const id = await saveCompany();
      if (!id) return;
      const failed = await link(id, added, removed);
      const done = origin ? "Company updated" : "Company created";
      if (failed.length === 0) toast(`${done}.`);
      else toast.error(`${done}, but not the link of ${failed.join(", ")}.`);
      form.finish();
      onSaved();
      onClose();
    } finally {
      setSaving(false);
    }
  }

  /** Answers its id, or null when it was not saved. */
  async function saveCompany(): Promise<string | null> {
    const { people: _, ...texts } = origin ? changed : values;
    const fields = Object.fromEntries(
      Object.entries(texts).map(([name, text]) => [name, text.trim() || null]),
    ) as CompanyFields;
    try {
      if (!origin) {
        return (await apiClient.companies.create({ ...fields, name: values.name.trim() })).id;
      }
      if (Object.keys(fields).length > 0) {
        await apiClient.companies.update(origin.id, fields, formerly(origin, fields));
      }
      return origin.id;
    } catch (failure) {
      const present = changedMeanwhile<Partial<CompanyFields>>(failure);
      if (present && origin) {
        setTheirs(present);
        form.setOrigin({ ...origin, ...present } as CompanyDetail);
      } else {
        const what = `Failed to ${origin ? "update" : "create"} company.`;
        toast.error(what, { description: cleanErrorMessage(failure) });
      }
      return null;
    }
  }

  return {
    form,
    saving,
    theirs,
    submit,
    async close() {
      if (!saving && (await form.mayClose())) onClose();
    },
  };
}

function companyValues(company: CompanyDetail | null): CompanyValues {
  const here = { company_id: company?.id ?? null, company_name: company?.name ?? null };
  const people = company?.contacts.map((contact) => pickedContact({ ...contact, ...here })) ?? [];
  return {
    name: company?.name ?? "",
    industry: company?.industry ?? "",
    website: company?.website ?? "",
    city: company?.city ?? "",
    notes: company?.notes ?? "",
    people,
  };
}

function without(some: readonly PickedContact[], others: readonly PickedContact[]) {
  const ids = new Set(others.map(({ id }) => id));
  return some.filter(({ id }) => !ids.has(id));
}

const MOST_NAMES = 3;

/** Nobody is taken from another company unasked. */
async function mayReassign(added: readonly PickedContact[], companyId?: string): Promise<boolean> {
  const taken = added.filter(({ company }) => company && company.id !== companyId);
  if (taken.length === 0) return true;
  const names = taken.slice(0, MOST_NAMES).map(({ name }) => name);
  const more = taken.length > MOST_NAMES ? `, +${taken.length - MOST_NAMES} more` : "";
  const verb = taken.length === 1 ? "is" : "are";
  return confirmDelete({
    title: taken.length === 1 ? "Reassign this contact?" : `Reassign ${taken.length} contacts?`,
    body: `${names.join(", ")}${more} ${verb} already linked to another company. Continuing will move them to this one.`,
    confirmLabel: "Reassign",
  });
}

/** One after the other. Answers the names of those whose link could not be changed. */
async function link(
  company_id: string,
  added: readonly PickedContact[],
  removed: readonly PickedContact[],
): Promise<string[]> {
  const failed: string[] = [];
  const set = (people: readonly PickedContact[], fields: { company_id: string | null }) =>
    people.map((person) => async () => {
      const before = { company_id: person.company?.id ?? null };
      await apiClient.contacts
        .update(person.id, fields, before)
        .catch(() => failed.push(person.name));
    });
  for (const change of [...set(added, { company_id }), ...set(removed, { company_id: null })]) {
    await change();
  }
  return failed;
}
