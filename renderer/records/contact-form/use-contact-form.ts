/** Saves the form of a contact, and handles duplicates and conflicts. */
import { useState } from "react";
import { toast } from "sonner";
import type { Contact, ContactFields } from "../../../domain/api/contacts.ts";
import { storedValuesOf } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { formatPhone } from "../../ui/phone.ts";
import { phonesMatch } from "../filter/match.ts";
import { changedMeanwhile } from "../form/changed-meanwhile.ts";
import { useForm } from "../form/use-form.ts";
import { useLateValues } from "../form/use-late-values.ts";
import { addTagByName } from "../new-tags.ts";
import { createCompanyIfNew, linkTo } from "../picks.ts";
import {
  type ContactValues,
  contactFields,
  contactValues,
  firstAddress,
  inputErrors,
  isNamed,
  NO_CONTACT,
  newContactFields,
} from "./values.ts";

export interface Duplicates {
  contacts: Contact[];
  /** The fields that the first of them has in common with the new contact. */
  kind: "email" | "phone" | "both";
}

interface ContactFormOptions {
  contact?: Contact;
  initialCompanyId?: string;
  initialPhone?: string;
  onSaved: () => void;
  onClose: () => void;
}

export type ContactForm = ReturnType<typeof useContactForm>;

export function useContactForm(options: ContactFormOptions) {
  const { contact, initialCompanyId, initialPhone = "", onSaved, onClose } = options;
  const form = useForm({
    name: `contact ${contact?.id ?? `new ${initialCompanyId ?? initialPhone}`}`,
    start: contact
      ? contactValues(contact)
      : {
          ...NO_CONTACT,
          company: linkTo(initialCompanyId),
          phone: formatPhone(initialPhone),
        },
    origin: contact,
  });
  useLateValues(
    form,
    async () => {
      if (!initialCompanyId) return {};
      const company = await apiClient.companies
        .get(initialCompanyId)
        .catch(() => ({ id: initialCompanyId, name: "Linked company" }));
      return { company: company && { id: company.id, name: company.name } };
    },
    (late) => late,
  );
  const { values, changed, origin } = form;
  const [saving, setSaving] = useState(false);
  const [duplicates, setDuplicates] = useState<Duplicates | null>(null);
  /** Values that others have saved meanwhile in fields that the user changed too. */
  const [theirs, setTheirs] = useState<ContactFields>({});
  const [errors, setErrors] = useState<ReturnType<typeof inputErrors>>({});

  async function submit() {
    if (!isNamed(values) || saving) return;
    const errors = inputErrors(changed);
    setErrors(errors);
    if (Object.keys(errors).length > 0) return;
    setSaving(true);
    const duplicates = contact ? null : await findDuplicates(newContactFields(values));
    setSaving(false);
    if (duplicates) setDuplicates(duplicates);
    else await save();
  }

  async function save() {
    setDuplicates(null);
    setSaving(true);
    try {
      const company = await createCompanyIfNew(values.company);
      // So that a second try doesn't create the company again.
      form.set({ company });
      if (origin) await update(origin, { ...values, company });
      else await create({ ...values, company });
    } catch (failure) {
      const present = changedMeanwhile<ContactFields>(failure);
      if (present && origin) {
        setTheirs(present);
        form.setOrigin({ ...origin, ...present } as Contact);
      } else {
        const what = `Failed to ${origin ? "update" : "create"} contact`;
        const reason = cleanErrorMessage(failure, "unknown error");
        toast.error(`${what} — ${reason}`, { duration: 8000 });
      }
      return;
    } finally {
      setSaving(false);
    }
    form.finish();
    onSaved();
    onClose();
  }

  async function update(before: Contact, values: ContactValues) {
    const fields = contactFields(values, changed);
    if (Object.keys(fields).length > 0) {
      await apiClient.contacts.update(before.id, fields, storedValuesOf(before, fields));
    }
    await apiClient.contacts.changeTags(before.id, before.tags, await tagsOf(values));
    toast("Contact updated.");
  }

  /** Once the contact is created, later failures are only reported: a second try would create it twice. */
  async function create(values: ContactValues) {
    const created = await apiClient.contacts.create(newContactFields(values));
    try {
      await apiClient.contacts.changeTags(created.id, [], await tagsOf(values));
    } catch {
      toast.error("Contact created, but its tags were not saved.", {
        description: "Open the contact and add them again.",
      });
    }
    const address = firstAddress(values);
    try {
      if (address) await apiClient.contacts.addresses.create(created.id, address);
    } catch {
      toast.error("Contact created, but its address was not saved.", {
        description: "Open the contact and add it again.",
      });
    }
    toast("Contact created.");
  }

  return {
    form,
    isNew: !contact,
    saving,
    theirs,
    errors,
    submit,
    duplicates,
    createAnyway: save,
    keepEditing: () => setDuplicates(null),
    async close() {
      if (!saving && (await form.mayClose())) onClose();
    },
    /** Closes without asking, because the contact exists already. */
    discard() {
      form.finish();
      onClose();
    },
  };
}

const tagsOf = ({ typedTag, tags }: ContactValues) => addTagByName(typedTag, tags, tags);

/** Returns null also if the search fails, since that must not block a new customer. */
async function findDuplicates(fields: ContactFields): Promise<Duplicates | null> {
  const { email, phone: first, phone_secondary: second } = fields;
  const phone = first ?? second;
  if (!email && !phone) return null;
  try {
    const contacts = await apiClient.contacts.findDuplicates({ email, phone });
    const [match] = contacts;
    if (!match) return null;
    const samePhone = [match.phone, match.phone_secondary].some((own) => phonesMatch(own, phone));
    const sameEmail = Boolean(email) && match.email?.toLowerCase() === email?.toLowerCase();
    return { contacts, kind: samePhone ? (sameEmail ? "both" : "phone") : "email" };
  } catch (failure) {
    console.warn("[contacts] dupe check failed, proceeding with save:", failure);
    return null;
  }
}
