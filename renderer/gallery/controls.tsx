import {
  Calendar,
  Columns3,
  Copy,
  Kanban,
  Plus,
  Table,
  Tag,
  Trash,
  Upload,
  UsersRound,
} from "lucide-react";
import { useState } from "react";
import { Avatar } from "../ui/avatar.tsx";
import {
  Button,
  buttonClass,
  DangerLinkButton,
  IconButton,
  PrimaryButton,
  SecondaryButton,
} from "../ui/button.tsx";
import { Checkbox, SegmentedControl, Switch, ToggleRow } from "../ui/choice.tsx";
import { Combobox } from "../ui/combobox.tsx";
import { FieldGrid, FormField, FormNotice } from "../ui/form.tsx";
import { IconTile } from "../ui/icon.tsx";
import { SearchInput, SelectInput, TextArea, TextInput } from "../ui/input.tsx";
import { ChipButton, ColourDot, CountBadge, FilterChip, StatusPill } from "../ui/pill.tsx";
import { matchesSearch } from "../ui/search.ts";
import { TagChip, TagColourPicker } from "../ui/tag-chip.tsx";
import { GallerySection, Row } from "./section.tsx";

const TAGS = [
  { name: "Trade", color: "#2563EB" },
  { name: "Referral", color: "#16A34A" },
  { name: "Stairs", color: "amber" },
  { name: "Fit-out", color: "#7C3AED" },
  { name: "VIP", color: "#DB2777" },
  { name: "Kitchens", color: "#0D9488" },
  { name: "hot", color: "accent" },
  { name: "Past", color: "neutral" },
];

const PEOPLE = ["Amara Osei", "Anders Lindqvist", "Beatriz Salgado", "Callum Reid", "Chidi Eze"];
const MORE_PEOPLE = [
  "Daniela Moretti",
  "Farah Haddad",
  "Grace Whitlock",
  "Isabelle Tessier",
  "Jonah Feld",
];

export function Controls() {
  return (
    <>
      <GallerySection title="Buttons">
        <Row>
          <PrimaryButton type="button" icon={Plus}>
            New contact
          </PrimaryButton>
          <PrimaryButton loading>Create contact</PrimaryButton>
          <SecondaryButton icon={Upload}>Import</SecondaryButton>
          <SecondaryButton icon={Copy}>Duplicates</SecondaryButton>
          <SecondaryButton disabled>Cancel</SecondaryButton>
          <button type="button" className={buttonClass("delete", "sm")}>
            <Trash size={14} />
            Delete
          </button>
          <PrimaryButton danger type="button">
            Delete
          </PrimaryButton>
          <DangerLinkButton>Delete contact</DangerLinkButton>
        </Row>
        <Row>
          <Button icon={Columns3}>Default</Button>
          <Button variant="accent">Accent</Button>
          <Button variant="ghost">Ghost</Button>
          <Button size="sm" icon={Tag}>
            Tag
          </Button>
          <IconButton icon={Trash} label="Delete" />
          <IconButton icon={Trash} label="Remove" bordered size={34} />
        </Row>
      </GallerySection>
      <GallerySection title="Fields">
        <Fields />
      </GallerySection>
      <GallerySection title="Ticks and switches">
        <Choices />
      </GallerySection>
      <GallerySection title="Pills and chips">
        <Row>
          <StatusPill>Draft</StatusPill>
          <StatusPill tone="success">Confirmed</StatusPill>
          <StatusPill tone="warning">Maybe</StatusPill>
          <StatusPill tone="danger">Overdue</StatusPill>
          <StatusPill tone="info">Sent</StatusPill>
          <StatusPill tone="accent">Chosen</StatusPill>
          <CountBadge count={2} />
          <ColourDot color="#059669" /> Customer
        </Row>
        <Row>
          <FilterChip label="All contacts" count={1284} />
          <FilterChip label="Trade accounts" count={46} active dot="#2563EB" />
          <FilterChip label="Kitchens, quoted" count={18} dot="#0D9488" />
          <FilterChip label="Any tag" edged />
          <FilterChip label="Trade" edged active />
          <FilterChip label="Stairs" edged dot="#D97706" />
          <FilterChip label="More" dashed icon={Plus} />
          <ChipButton>Tomorrow</ChipButton>
          <ChipButton active>Next week</ChipButton>
        </Row>
        <Row>
          {TAGS.map((tag) => (
            <TagChip key={tag.name} tag={tag} />
          ))}
          <TagChip tag={{ name: "Removable", color: "#2563EB" }} onRemove={() => {}} />
        </Row>
        <ColourChoice />
      </GallerySection>
      <GallerySection title="People and tiles">
        <Row>
          {[...PEOPLE, ...MORE_PEOPLE].map((name) => (
            <Avatar
              key={name}
              firstName={name.split(" ")[0]}
              lastName={name.split(" ")[1]}
              size="md"
            />
          ))}
          <Avatar firstName="Isabelle" lastName="Tessier" size="lg" />
          <Avatar initials="A" seed="Abbasi Homes" size="sm" square />
          <Avatar />
        </Row>
        <Row>
          {(["grey", "blue", "amber", "green", "brick", "purple"] as const).map((colour) => (
            <IconTile key={colour} icon={Calendar} colour={colour} />
          ))}
          <IconTile icon={UsersRound} colour="neutral" size={32} />
          <IconTile icon={Trash} colour="danger" size={32} />
          <IconTile icon={Calendar} colour="amber" size={36} />
        </Row>
      </GallerySection>
    </>
  );
}

function Fields() {
  return (
    <FieldGrid className="max-w-125">
      <FormField label="First name" required>
        <TextInput defaultValue="Noor" />
      </FormField>
      <FormField label="Last name" error="Give at least one name.">
        <TextInput />
      </FormField>
      <FormField label="Source">
        <SelectInput defaultValue="Referral">
          <option>Referral</option>
          <option>Website</option>
          <option>Walk-in</option>
        </SelectInput>
      </FormField>
      <FormField label="Password" hint="At least 10 characters.">
        <TextInput type="password" placeholder="" defaultValue="0123456789" />
      </FormField>
      <FormField label="Account">
        <TextInput disabled defaultValue="maya@okafor.example.test" />
      </FormField>
      <FormField label="Search">
        <SearchInput placeholder="Search contacts…" />
      </FormField>
      <FormField label="Item" hint="Typed freely, or chosen.">
        <PersonField allowsOther />
      </FormField>
      <FormField label="Person" hint="Only one of these.">
        <PersonField />
      </FormField>
      <FormField label="Notes" span>
        <TextArea placeholder="Any notes…" />
      </FormField>
      <div className="col-span-full flex flex-col gap-2">
        <FormNotice>Everyone on the account sees this.</FormNotice>
        <FormNotice tone="neutral">Your list is on its way.</FormNotice>
        <FormNotice tone="success">The link was sent.</FormNotice>
        <FormNotice tone="warn">This number takes no texts.</FormNotice>
        <FormNotice tone="danger">The address could not be saved.</FormNotice>
      </div>
    </FieldGrid>
  );
}

function PersonField(props: { allowsOther?: boolean }) {
  const [text, setText] = useState("");
  const options = PEOPLE.map((name) => ({ id: name, label: name, detail: "Customer" }));
  return (
    <Combobox
      {...props}
      value={text}
      onText={setText}
      find={() => options.filter(({ label }) => matchesSearch([label], text))}
      onPick={({ label }) => setText(label)}
    />
  );
}

function ColourChoice() {
  const [colour, setColour] = useState("#123456");
  return <TagColourPicker value={colour} onChange={setColour} />;
}

function Choices() {
  const [on, setOn] = useState(true);
  const [view, setView] = useState("board");
  return (
    <>
      <Row>
        <Checkbox checked={on} onChange={setOn} label="Send a copy to me" />
        <Checkbox checked={false} onChange={() => {}} aria-label="Empty" />
        <Checkbox checked={false} indeterminate onChange={() => {}} aria-label="Some" />
        <Checkbox checked={!on} onChange={(to) => setOn(!to)} shape="circle" aria-label="Done" />
        <Switch checked={on} onChange={setOn} label="Reminders" />
        <Switch checked={!on} onChange={(to) => setOn(!to)} label="Other" />
        <Switch checked={on} onChange={setOn} label="Small" small />
        <SegmentedControl
          value={view}
          onChange={setView}
          options={[
            { value: "board", label: "Board", icon: Kanban },
            { value: "table", label: "Table", icon: Table },
          ]}
        />
      </Row>
      <ToggleRow
        checked={on}
        onChange={setOn}
        label="Close to tray"
        hint="Calls and reminders go on while the window is closed."
      />
    </>
  );
}
