import { FormField } from "../../../ui/form.tsx";
import { SelectInput } from "../../../ui/input.tsx";
import { Note, TextSetting } from "./controls.tsx";
import { asText, useBlockForm } from "./form.ts";
import { Stats } from "./lists.tsx";

export const ContactCardFields = () => (
  <>
    <Note>
      Fills itself from your profile. Tags like {"{{user.name}}"} are replaced when it sends.
    </Note>
    <TextSetting label="Photo URL" name="photoUrl" />
    <TextSetting label="Name" name="name" />
    <TextSetting
      label="Title (optional)"
      name="title"
      placeholder="e.g. REALTOR®, Mortgage specialist"
    />
    <TextSetting label="Phone" name="phone" />
    <TextSetting label="Email" name="email" />
    <TextSetting label="Website (optional)" name="website" />
    <TextSetting
      label="Short note (optional)"
      name="note"
      placeholder="Thinking of moving? Happy to talk anytime."
    />
    <TextSetting label="Business or brokerage" name="brokerage" placeholder="Your business name" />
    <Note>
      Real estate agents: most Canadian real estate advertising has to name your brokerage, so keep
      it filled in.
    </Note>
  </>
);

const BADGES = [
  "New listing",
  "Just sold",
  "Price drop",
  "Open house",
  "Coming soon",
  "Sold over asking",
];

export function ListingFields() {
  const { props, patch } = useBlockForm();
  const status = asText(props.status);
  return (
    <>
      <TextSetting label="Photo URL" name="imageUrl" />
      <FormField label="Badge">
        <SelectInput value={status} onChange={({ target }) => patch({ status: target.value })}>
          <option value="">None</option>
          {[...new Set([...BADGES, status])].filter(Boolean).map((badge) => (
            <option key={badge}>{badge}</option>
          ))}
        </SelectInput>
      </FormField>
      <TextSetting label="Price" name="price" />
      <TextSetting label="Address" name="address" />
      <div className="grid grid-cols-3 gap-2">
        <TextSetting label="Beds" name="beds" />
        <TextSetting label="Baths" name="baths" />
        <TextSetting label="Sq ft" name="sqft" />
      </div>
      <TextSetting label="Listing link" name="url" />
      <TextSetting label="Button text" name="buttonText" />
    </>
  );
}

export const MarketFields = () => (
  <>
    <TextSetting label="Title" name="title" />
    <Stats />
    <TextSetting label="Footnote / source" name="footnote" />
  </>
);
