/** Saves the form of a company: first the company, then the people who were added or removed. */
import { useState } from "react";
import { toast } from "sonner";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { CompanyFields } from "../../../domain/api/companies.ts";
import { storedValuesOf } from "../../../domain/changes.ts";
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
  company?: CompanyDetail;
  onSaved: () => void;
  onClose: () => void;
}

export function useCompanyForm({ company, onSaved, onClose }: CompanyFormOptions) {
  const form = useForm<CompanyValues, CompanyDetail | undefined>({
    name: `company ${company?.id ?? "new"}`,
    start: companyValues(company),
    origin: company,
  });
  const { values, changed, origin } = form;
  const [saving, setSaving] = useState(false);
  /** The present values of fields that somebody else has changed in the meantime. */
  const [theirs, setTheirs] = useState<Partial<CompanyFields>>({});

  async function submit() {
    if (!values.name.trim() || saving) return;
    const before = companyValues(origin).people;
    const added = difference(values.people, before);
    const removed = difference(before, values.people);
    if (!(await confirmReassign(added, origin?.id))) return;
    setSaving(true);
    try {
      const id = await saveCompany();
      if (!id) return;
      const failed = await updateLinks(id, added, removed);
      const message = origin ? "Company updated" : "Company created";
      if (failed.length === 0) toast(`${message}.`);
      else toast.error(`${message}, but not the link of ${failed.join(", ")}.`);
      form.finish();
      onSaved();
      onClose();
    } finally {
      setSaving(false);
    }
  }

  /** Returns the id, or null if the company could not be saved. */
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
        await apiClient.companies.update(origin.id, fields, storedValuesOf(origin, fields));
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

function companyValues(company?: CompanyDetail): CompanyValues {
  const companyLink = { company_id: company?.id ?? null, company_name: company?.name ?? null };
  const people =
    company?.contacts.map((contact) => pickedContact({ ...contact, ...companyLink })) ?? [];
  return {
    name: company?.name ?? "",
    industry: company?.industry ?? "",
    website: company?.website ?? "",
    city: company?.city ?? "",
    notes: company?.notes ?? "",
    people,
  };
}

function difference(people: readonly PickedContact[], others: readonly PickedContact[]) {
  const ids = new Set(others.map(({ id }) => id));
  return people.filter(({ id }) => !ids.has(id));
}

const MAX_NAMES = 3;

/** Asks before people are moved from another company. */
async function confirmReassign(
  added: readonly PickedContact[],
  companyId?: string,
): Promise<boolean> {
  const reassigned = added.filter(({ company }) => company && company.id !== companyId);
  if (reassigned.length === 0) return true;
  const names = reassigned.slice(0, MAX_NAMES).map(({ name }) => name);
  const more = reassigned.length > MAX_NAMES ? `, +${reassigned.length - MAX_NAMES} more` : "";
  const verb = reassigned.length === 1 ? "is" : "are";
  return confirmDelete({
    title:
      reassigned.length === 1
        ? "Reassign this contact?"
        : `Reassign ${reassigned.length} contacts?`,
    body: `${names.join(", ")}${more} ${verb} already linked to another company. Continuing will move them to this one.`,
    confirmLabel: "Reassign",
  });
}

/** Updates one person after the other. Returns the names of those who could not be updated. */
async function updateLinks(
  company_id: string,
  added: readonly PickedContact[],
  removed: readonly PickedContact[],
): Promise<string[]> {
  const failed: string[] = [];
  const updatesFor = (people: readonly PickedContact[], fields: { company_id: string | null }) =>
    people.map((person) => async () => {
      const before = { company_id: person.company?.id ?? null };
      await apiClient.contacts
        .update(person.id, fields, before)
        .catch(() => failed.push(person.name));
    });
  for (const change of [
    ...updatesFor(added, { company_id }),
    ...updatesFor(removed, { company_id: null }),
  ]) {
    await change();
  }
  return failed;
}
