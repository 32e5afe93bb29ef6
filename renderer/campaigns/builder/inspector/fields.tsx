/** The settings of each type of block. */
import type { ComponentType } from "react";
import { REASON_TO_WRITE } from "../../../../domain/email-design/defaults.ts";
import type { BlockType } from "../../../../domain/email-design/design.ts";
import { textColorOn } from "../../../../domain/email-design/look.ts";
import { FormField } from "../../../ui/form.tsx";
import { ContactCardFields, ListingFields, MarketFields } from "./card-fields.tsx";
import {
  Alignment,
  ChoiceSetting,
  ColourSetting,
  Note,
  NumberSetting,
  TextSetting,
} from "./controls.tsx";
import { useBlockForm } from "./form.ts";
import { FormLink } from "./form-link.tsx";
import { ImageUpload } from "./image-upload.tsx";
import { Logos, SocialLinks } from "./lists.tsx";

function TextFields() {
  const { look } = useBlockForm();
  return (
    <>
      <TextSetting
        label="Content"
        name="html"
        rows={6}
        merge
        placeholder={"Hi {{contact.first_name}},\n\nWrite your message here."}
      />
      <Alignment fallback="left" />
      <ColourSetting label="Text color" name="color" fallback={look.text} />
      <TextSetting label="Padding" name="padding" fallback="16px 24px" />
    </>
  );
}

const HeadingFields = () => (
  <>
    <TextSetting label="Text" name="html" merge />
    <ChoiceSetting
      label="Size"
      name="level"
      fallback={2}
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
          // An alt text that the user has emptied stays empty.
          onUploaded={(src, name) => change((old) => ({ alt: name, ...old, src }))}
        />
      )}
      <TextSetting label="Image URL" name="src" />
      <TextSetting
        label="Alt text"
        name="alt"
        placeholder="Describe the image for screen readers"
      />
      <NumberSetting label="Width (px)" name="width" fallback={600} />
      <Alignment />
    </>
  );
}

const VideoFields = () => (
  <>
    <TextSetting label="Video URL" name="url" placeholder="https://www.youtube.com/watch?v=…" />
    <TextSetting
      label="Thumbnail URL (optional)"
      name="thumbnailUrl"
      placeholder="Auto-detected for YouTube"
    />
    <TextSetting label="Alt text" name="alt" />
    <NumberSetting label="Width (px)" name="width" fallback={560} />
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
      <TextSetting label="Button text" name="text" />
      <div className="flex flex-col gap-2">
        <TextSetting label="Link URL" name="url" placeholder="https://" />
        {editable && <FormLink />}
      </div>
      <ColourSetting label="Background color" name="bgColor" fallback={look.button} />
      <ColourSetting
        label="Text color"
        name="textColor"
        fallback={textColorOn(props.bgColor ?? look.button)}
      />
      <Alignment />
    </>
  );
}

const QuoteFields = () => (
  <>
    <TextSetting label="Quote" name="quote" rows={4} />
    <TextSetting label="Author" name="author" />
    <TextSetting
      label="Role / company (optional)"
      name="role"
      placeholder="Owner, Northfield Bakery"
    />
    <TextSetting label="Avatar URL (optional)" name="avatarUrl" />
  </>
);

const StarFields = () => (
  <>
    <NumberSetting label="Rating (0-5)" name="rating" fallback={5} min={0} max={5} step={0.5} />
    <NumberSetting label="Size (px)" name="size" fallback={20} min={12} max={48} />
    <ColourSetting label="Star color" name="color" fallback="#F59E0B" />
    <Alignment />
  </>
);

const LogoFields = () => (
  <>
    <FormField label="Logos">
      <Logos />
    </FormField>
    <NumberSetting label="Height (px)" name="height" fallback={32} min={16} max={96} />
    <Alignment />
  </>
);

const SectionTitleFields = () => (
  <>
    <TextSetting label="Title" name="title" />
    <TextSetting label="Subtitle" name="subtitle" />
    <ColourSetting label="Underline color" name="dividerColor" fallback="#B91C1C" />
    <Alignment fallback="left" />
  </>
);

const Gap = () => (
  <NumberSetting label="Gap between columns (px)" name="gap" fallback={16} min={0} max={64} />
);

const UnevenColumnsFields = () => (
  <>
    <Gap />
    <ChoiceSetting
      label="Narrow side"
      name="ratio"
      fallback="left-narrow"
      options={[
        { value: "left-narrow", label: "Left (1/3)" },
        { value: "right-narrow", label: "Right (1/3)" },
      ]}
    />
  </>
);

const BoxFields = () => (
  <>
    <ColourSetting label="Background color" name="bgColor" fallback="#F5F5F4" />
    <TextSetting label="Padding" name="padding" fallback="16px 20px" />
    <NumberSetting label="Corner radius (px)" name="borderRadius" fallback={6} min={0} max={32} />
  </>
);

const FooterFields = () => (
  <>
    <TextSetting label="Business name" name="businessName" />
    <TextSetting
      label="Mailing address"
      name="businessAddress"
      placeholder="12 Mill Street, Northfield ON"
    />
    <TextSetting label="Tagline" name="tagline" rows={2} fallback={REASON_TO_WRITE} />
    <TextSetting label="Unsubscribe link text" name="unsubText" fallback="Unsubscribe" />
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
  divider: () => <ColourSetting label="Line color" name="color" fallback="#E7E5E4" />,
  spacer: () => <NumberSetting label="Height (px)" name="height" fallback={24} min={4} max={200} />,
  footer: FooterFields,
  html: () => (
    <TextSetting label="Raw HTML" name="html" rows={8} placeholder="<div>Anything you want</div>" />
  ),
};
