/** What can be set on the cards of people, homes and markets. */
import { FormField } from "../../../ui/form.tsx";
import { SelectInput } from "../../../ui/input.tsx";
import { Note, Words } from "./controls.tsx";
import { asText, useBlockForm } from "./form.ts";
import { Stats } from "./lists.tsx";

export const ContactCardFields = () => (
  <>
    <Note>
      Fills itself from your profile. Tags like {"{{user.name}}"} are replaced when it sends.
    </Note>
    <Words label="Photo URL" name="photoUrl" />
    <Words label="Name" name="name" />
    <Words label="Title (optional)" name="title" placeholder="e.g. REALTOR®, Mortgage specialist" />
    <Words label="Phone" name="phone" />
    <Words label="Email" name="email" />
    <Words label="Website (optional)" name="website" />
    <Words
      label="Short note (optional)"
      name="note"
      placeholder="Thinking of moving? Happy to talk anytime."
    />
    <Words label="Business or brokerage" name="brokerage" placeholder="Your business name" />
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
      <Words label="Photo URL" name="imageUrl" />
      <FormField label="Badge">
        <SelectInput value={status} onChange={({ target }) => patch({ status: target.value })}>
          <option value="">None</option>
          {[...new Set([...BADGES, status])].filter(Boolean).map((badge) => (
            <option key={badge}>{badge}</option>
          ))}
        </SelectInput>
      </FormField>
      <Words label="Price" name="price" />
      <Words label="Address" name="address" />
      <div className="grid grid-cols-3 gap-2">
        <Words label="Beds" name="beds" />
        <Words label="Baths" name="baths" />
        <Words label="Sq ft" name="sqft" />
      </div>
      <Words label="Listing link" name="url" />
      <Words label="Button text" name="buttonText" />
    </>
  );
}

export const MarketFields = () => (
  <>
    <Words label="Title" name="title" />
    <Stats />
    <Words label="Footnote / source" name="footnote" />
  </>
);
