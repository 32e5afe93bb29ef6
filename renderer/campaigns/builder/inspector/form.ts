/** How the fields of a block read and change it. */
import { createContext, useContext } from "react";
import { isEmailAddress } from "../../../../domain/email-text.ts";
import type { BlockProps } from "../../../../domain/letter/letter.ts";
import type { Look } from "../../../../domain/letter/look.ts";

type AnyProps = { [Type in keyof BlockProps]: keyof BlockProps[Type] }[keyof BlockProps];
export type PropName = Exclude<AnyProps, number | symbol>;

type Props = { readonly [name in PropName]?: unknown };

export interface BlockForm {
  props: Props;
  patch: (change: Props) => void;
  /** For what takes long: by then the block may have others. */
  change: (edit: (props: Props) => Props) => void;
  look: Look;
  editable: boolean;
}

export const BlockFormContext = createContext<BlockForm | null>(null);

export function useBlockForm(): BlockForm {
  const form = useContext(BlockFormContext);
  if (!form) throw new Error("No block is being edited.");
  return form;
}

/** Of anything that a template may hold there, only text and numbers can be shown. */
export const asText = (value: unknown, otherwise = ""): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : otherwise;

const LINKS = /^(url|website|src|\w+Url)$/;
const PLACE = /^[\p{L}\p{N}-]+(\.[\p{L}\p{N}-]+)+(:\d+)?([/?#]\S*)?$/u;

/** An address as people type it, with what it needs to lead anywhere from a mail. Other properties stay as they are. */
export function wholeLink(name: string, typed: string): string {
  const link = typed.trim();
  if (!LINKS.test(name)) return typed;
  if (isEmailAddress(link)) return `mailto:${link}`;
  return PLACE.test(link) ? `https://${link}` : typed;
}

interface Typed {
  target: { value: string };
}

/** For the field in which a property of that name is typed. */
export const typedInto = (name: string, set: (change: Record<string, string>) => void) => ({
  onChange: ({ target }: Typed) => set({ [name]: target.value }),
  onBlur({ target }: Typed) {
    const whole = wholeLink(name, target.value);
    if (whole !== target.value) set({ [name]: whole });
  },
});
