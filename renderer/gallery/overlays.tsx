import {
  Columns3,
  Ellipsis,
  Pencil,
  Printer,
  Tag as TagIcon,
  Trash,
  UserRoundPlus,
} from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { confirmDelete } from "../records/confirm-delete.ts";
import { TagInput } from "../records/tag-input.tsx";
import {
  Button,
  DangerLinkButton,
  IconButton,
  PrimaryButton,
  SecondaryButton,
} from "../ui/button.tsx";
import { alertDialog, confirmWithChoice } from "../ui/confirm.ts";
import { DateField, DateTimeField } from "../ui/date-time-field.tsx";
import { EntityLinkPicker, type LinkedEntity } from "../ui/entity-link-picker.tsx";
import { FieldGrid, FormField } from "../ui/form.tsx";
import { SelectInput, TextArea, TextInput } from "../ui/input.tsx";
import { Menu, Popover, SelectionMenuButton } from "../ui/menu.tsx";
import { Modal } from "../ui/modal.tsx";
import { matchesSearch } from "../ui/search.ts";
import type { Tag } from "../ui/tags.ts";
import { RESTORE_HINT, showUndoToast } from "../ui/toast.tsx";
import { GallerySection, Row } from "./section.tsx";

const LINKS: LinkedEntity[] = [
  { kind: "contact", id: "1", label: "Isabelle Tessier", sublabel: "Tessier Bakery" },
  { kind: "contact", id: "2", label: "Callum Reid" },
  { kind: "company", id: "3", label: "Tessier Bakery" },
  { kind: "deal", id: "4", label: "Bakery counter and shelving" },
];

const findLinks = async (text: string) =>
  LINKS.filter(({ label, sublabel }) => matchesSearch([label, sublabel], text));

export function Overlays() {
  const [date, setDate] = useState<string | null>(null);
  const [day, setDay] = useState("2026-05-13");
  const [links, setLinks] = useState<LinkedEntity[]>([]);
  const [tags, setTags] = useState<Tag[]>([]);
  return (
    <>
      <GallerySection title="Menus">
        <Row>
          <Menu
            trigger={<IconButton icon={Ellipsis} label="More actions" bordered size={34} />}
            items={[
              { label: "Edit", icon: Pencil, onClick: () => toast("Edit") },
              { label: "Print", icon: Printer, disabled: true, onClick: () => toast("Print") },
              {
                label: "Delete",
                icon: Trash,
                danger: true,
                apart: true,
                onClick: () => askToDelete(),
              },
            ]}
          />
          <SelectionMenuButton
            label="Tag"
            icon={TagIcon}
            items={[
              { label: "Trade", checked: true, onClick: () => {} },
              { label: "VIP", checked: false, onClick: () => {} },
            ]}
          />
          <Popover
            label="Columns"
            trigger={<SecondaryButton icon={Columns3}>Columns</SecondaryButton>}
          >
            <p className="p-3">Anything can stand here.</p>
          </Popover>
        </Row>
      </GallerySection>
      <GallerySection title="Pickers">
        <FieldGrid className="max-w-125">
          <FormField label="Due">
            <DateTimeField value={date} onChange={setDate} />
          </FormField>
          <FormField label="Received on">
            <DateField required max="2026-05-14" value={day} onChange={setDay} />
          </FormField>
          <FormField label="Links">
            <EntityLinkPicker find={findLinks} value={links} onChange={setLinks} />
          </FormField>
          <FormField label="Tags" span>
            <TagInput allTags={[]} value={tags} onChange={setTags} />
          </FormField>
        </FieldGrid>
      </GallerySection>
      <GallerySection title="Dialogs and notices">
        <Row>
          <ContactDialog />
          <Button onClick={askToDelete}>Ask to delete</Button>
          <Button onClick={askWithChoice}>Ask with a choice</Button>
          <Button onClick={() => alertDialog({ title: "Nothing to export" })}>Tell</Button>
          <Button onClick={() => toast("Contact created.")}>Notice</Button>
          <Button onClick={() => toast.error("Could not save.", { description: "Try again." })}>
            Failure
          </Button>
          <Button onClick={() => showUndoToast("Contact deleted.", async () => {})}>Undo</Button>
        </Row>
      </GallerySection>
    </>
  );
}

async function askToDelete() {
  const title = "Delete Isabelle Tessier?";
  toast((await confirmDelete({ title, body: RESTORE_HINT })) ? "Deleted." : "Kept.");
}

async function askWithChoice() {
  const { ok, checked } = await confirmWithChoice({
    title: "Delete this meeting?",
    body: "Callum Reid is invited.",
    choice: {
      label: "Tell Callum by e-mail",
      load: async () => ({ show: true, warning: "The e-mail can't be taken back." }),
    },
  });
  toast(`${ok ? "Yes" : "No"}, ${checked ? "ticked" : "not ticked"}`);
}

function ContactDialog() {
  const [open, setOpen] = useState(false);
  const [tags, setTags] = useState<Tag[]>([]);
  const close = () => setOpen(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>New contact</Button>
      <Modal
        open={open}
        onClose={close}
        title="New contact"
        icon={UserRoundPlus}
        sheetPrimary={<PrimaryButton onClick={close}>Create</PrimaryButton>}
        footerStart={<DangerLinkButton onClick={askToDelete}>Delete</DangerLinkButton>}
        footer={
          <>
            <SecondaryButton onClick={close}>Cancel</SecondaryButton>
            <PrimaryButton onClick={close}>Create contact</PrimaryButton>
          </>
        }
      >
        <FieldGrid>
          <FormField label="First name" required>
            <TextInput defaultValue="Noor" />
          </FormField>
          <FormField label="Last name">
            <TextInput defaultValue="Abbasi" />
          </FormField>
          <FormField label="Email" span>
            <TextInput type="email" defaultValue="noor@abbasihomes.example.test" />
          </FormField>
          <FormField label="Source">
            <SelectInput>
              <option>Referral</option>
              <option>Website</option>
            </SelectInput>
          </FormField>
          <FormField label="Status">
            <SelectInput>
              <option>Default — Lead</option>
            </SelectInput>
          </FormField>
          <FormField label="Labels" span>
            <TagInput allTags={[]} value={tags} onChange={setTags} />
          </FormField>
          <FormField label="Notes" span>
            <TextArea placeholder="Any notes…" />
          </FormField>
        </FieldGrid>
      </Modal>
    </>
  );
}
