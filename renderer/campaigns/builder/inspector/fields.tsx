/** What can be set on each kind of block. */
import type { ComponentType } from "react";
import type { BlockType } from "../../../../domain/letter/letter.ts";
import { readableOn } from "../../../../domain/letter/look.ts";
import { FormField } from "../../../ui/form.tsx";
import { ContactCardFields, ListingFields, MarketFields } from "./card-fields.tsx";
import { Alignment, Amount, Choice, Colour, Note, Words } from "./controls.tsx";
import { useBlockForm } from "./form.ts";
import { FormLink } from "./form-link.tsx";
import { ImageUpload } from "./image-upload.tsx";
import { Logos, SocialLinks } from "./lists.tsx";

function TextFields() {
  const { look } = useBlockForm();
  return (
    <>
      <Words
        label="Content"
        name="html"
        rows={6}
        merge
        placeholder={"Hi {{contact.first_name}},\n\nWrite your message here."}
      />
      <Alignment otherwise="left" />
      <Colour label="Text color" name="color" otherwise={look.text} />
      <Words label="Padding" name="padding" otherwise="16px 24px" />
    </>
  );
}

const HeadingFields = () => (
  <>
    <Words label="Text" name="html" merge />
    <Choice
      label="Size"
      name="level"
      otherwise={2}
      options={[1, 2, 3].map((value) => ({ value, label: `H${value}` }))}
    />
  </>
);

function ImageFields() {
  const { editable, change } = useBlockForm();
  return (
    <>
      {editable && (
        <ImageUpload
          // Words that were emptied on purpose stay empty.
          onUploaded={(src, name) => change((old) => ({ alt: name, ...old, src }))}
        />
      )}
      <Words label="Image URL" name="src" />
      <Words label="Alt text" name="alt" placeholder="Describe the image for screen readers" />
      <Amount label="Width (px)" name="width" otherwise={600} />
      <Alignment />
    </>
  );
}

const VideoFields = () => (
  <>
    <Words label="Video URL" name="url" placeholder="https://www.youtube.com/watch?v=…" />
    <Words
      label="Thumbnail URL (optional)"
      name="thumbnailUrl"
      placeholder="Auto-detected for YouTube"
    />
    <Words label="Alt text" name="alt" />
    <Amount label="Width (px)" name="width" otherwise={560} />
    <Alignment />
    <Note>
      Email can't autoplay video — recipients see a thumbnail + play button that links to the video
      page.
    </Note>
  </>
);

function ButtonFields() {
  const { props, look, editable } = useBlockForm();
  return (
    <>
      <Words label="Button text" name="text" />
      <div className="flex flex-col gap-2">
        <Words label="Link URL" name="url" placeholder="https://" />
        {editable && <FormLink />}
      </div>
      <Colour label="Background color" name="bgColor" otherwise={look.button} />
      <Colour
        label="Text color"
        name="textColor"
        otherwise={readableOn(props.bgColor ?? look.button)}
      />
      <Alignment />
    </>
  );
}

const QuoteFields = () => (
  <>
    <Words label="Quote" name="quote" rows={4} />
    <Words label="Author" name="author" />
    <Words label="Role / company (optional)" name="role" placeholder="Owner, Northfield Bakery" />
    <Words label="Avatar URL (optional)" name="avatarUrl" />
  </>
);

const StarFields = () => (
  <>
    <Amount label="Rating (0-5)" name="rating" otherwise={5} min={0} max={5} step={0.5} />
    <Amount label="Size (px)" name="size" otherwise={20} min={12} max={48} />
    <Colour label="Star color" name="color" otherwise="#F59E0B" />
    <Alignment />
  </>
);

const LogoFields = () => (
  <>
    <FormField label="Logos">
      <Logos />
    </FormField>
    <Amount label="Height (px)" name="height" otherwise={32} min={16} max={96} />
    <Alignment />
  </>
);

const SectionTitleFields = () => (
  <>
    <Words label="Title" name="title" />
    <Words label="Subtitle" name="subtitle" />
    <Colour label="Underline color" name="dividerColor" otherwise="#B91C1C" />
    <Alignment otherwise="left" />
  </>
);

const Gap = () => (
  <Amount label="Gap between columns (px)" name="gap" otherwise={16} min={0} max={64} />
);

const UnevenColumnsFields = () => (
  <>
    <Gap />
    <Choice
      label="Narrow side"
      name="ratio"
      otherwise="left-narrow"
      options={[
        { value: "left-narrow", label: "Left (1/3)" },
        { value: "right-narrow", label: "Right (1/3)" },
      ]}
    />
  </>
);

const BoxFields = () => (
  <>
    <Colour label="Background color" name="bgColor" otherwise="#F5F5F4" />
    <Words label="Padding" name="padding" otherwise="16px 20px" />
    <Amount label="Corner radius (px)" name="borderRadius" otherwise={6} min={0} max={32} />
  </>
);

const FooterFields = () => (
  <>
    <Words label="Business name" name="businessName" />
    <Words
      label="Mailing address"
      name="businessAddress"
      placeholder="12 Mill Street, Northfield ON"
    />
    <Words label="Tagline" name="tagline" rows={2} />
    <Words label="Unsubscribe link text" name="unsubText" otherwise="Unsubscribe" />
    <Note>
      The unsubscribe link auto-points to a working endpoint per recipient. CAN-SPAM / CASL friendly
      — the address + unsubscribe satisfies the bulk-email rules in most jurisdictions.
    </Note>
  </>
);

export const FIELDS: Record<BlockType, ComponentType> = {
  text: TextFields,
  header: HeadingFields,
  section_header: SectionTitleFields,
  image: ImageFields,
  video: VideoFields,
  button: ButtonFields,
  quote: QuoteFields,
  star_rating: StarFields,
  logo_bar: LogoFields,
  social: SocialLinks,
  agent_card: ContactCardFields,
  listing_card: ListingFields,
  market_stats: MarketFields,
  columns: Gap,
  columns3: Gap,
  columns_asym: UnevenColumnsFields,
  container: BoxFields,
  divider: () => <Colour label="Line color" name="color" otherwise="#E7E5E4" />,
  spacer: () => <Amount label="Height (px)" name="height" otherwise={24} min={4} max={200} />,
  footer: FooterFields,
  html: () => (
    <Words label="Raw HTML" name="html" rows={8} placeholder="<div>Anything you want</div>" />
  ),
};
