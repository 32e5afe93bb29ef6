/** Rules that the editor of a lead form and its public page share. */
import type { FormFont, LeadFormField, LeadFormStyle } from "./api/campaigns/forms.ts";
import { hexColor, textColorOn } from "./email-design/look.ts";
import { WEB_ADDRESS } from "./email-text.ts";

/** Returns the key under which an answer is stored. Empty if the label has no letters to build one from. */
export const formFieldKey = ({ key, label }: Pick<LeadFormField, "key" | "label">): string =>
  key ||
  label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .slice(0, 40);

/** Gives each field a unique key, as they are stored. */
export function withUniqueKeys<Field extends LeadFormField>(fields: readonly Field[]): Field[] {
  const used = new Set(fields.map(({ key }) => key).filter(Boolean));
  const kept = new Set<string>();
  return fields.map((field) => {
    const isOwn = field.key !== "" && !kept.has(field.key);
    const wanted =
      formFieldKey({ ...field, key: "" }) || (field.type === "hidden" ? "utm_source" : field.type);
    let key = isOwn ? field.key : wanted;
    for (let number = 2; !isOwn && used.has(key); number++) key = `${wanted}_${number}`;
    used.add(key);
    kept.add(key);
    return { ...field, key };
  });
}

export const FORM_FONTS: readonly { key: FormFont; label: string; stack: string }[] = [
  {
    key: "system",
    label: "Clean (system)",
    stack:
      "ui-sans-serif, system-ui, -apple-system, 'Segoe UI', Roboto, 'Helvetica Neue', Arial, sans-serif",
  },
  {
    key: "serif",
    label: "Classic (serif)",
    stack: "Georgia, Cambria, 'Times New Roman', Times, serif",
  },
  {
    key: "rounded",
    label: "Friendly (rounded)",
    stack:
      "ui-rounded, 'SF Pro Rounded', Nunito, 'Varela Round', 'Segoe UI', system-ui, sans-serif",
  },
  {
    key: "mono",
    label: "Typewriter (mono)",
    stack: "ui-monospace, SFMono-Regular, Menlo, Consolas, 'Liberation Mono', monospace",
  },
];

export interface FormLook {
  button: string;
  onButton: string;
  background: string;
  /** The colour of the area around the questions, on a page of its own. */
  sheet: string;
  text: string;
  font: string;
}

/** Uses the default for each value that the style leaves out. */
export function formLook(style: LeadFormStyle): FormLook {
  const button = hexColor(style.button_color) ?? "#B91C1C";
  const background = hexColor(style.background_color) ?? "#F4F4F5";
  const text = hexColor(style.text_color) ?? "#1C1917";
  return {
    button,
    onButton: textColorOn(button),
    background,
    // Light text couldn't be read on a white page.
    sheet: textColorOn(text) === "#FFFFFF" ? "#FFFFFF" : background,
    text,
    font: (FORM_FONTS.find(({ key }) => key === style.font) ?? FORM_FONTS[0])?.stack ?? "",
  };
}

interface FormTextPart {
  text: string;
  isBold?: boolean;
  /** The text is a web address. */
  isLink?: boolean;
}

export interface FormTextLine {
  isBullet: boolean;
  parts: FormTextPart[];
}

/** Parses text with `**bold**` words, lines that begin with "- ", and web addresses. */
export const parseFormText = (text: string): FormTextLine[] =>
  text.split(/\r?\n/).map((line) => {
    const isBullet = line.startsWith("- ");
    const parts = (isBullet ? line.slice(2) : line)
      .split(/(\*\*[^*]+\*\*)/)
      .flatMap((piece) => {
        const isBold = /^\*\*[^*]+\*\*$/.test(piece);
        return (isBold ? piece.slice(2, -2) : piece).split(WEB_ADDRESS).map((words, at) => ({
          text: words,
          ...(isBold && { isBold }),
          ...(at % 2 === 1 && { isLink: true }),
        }));
      })
      .filter((part) => part.text !== "");
    return { isBullet, parts };
  });
