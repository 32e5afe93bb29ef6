/** Gives the fields of a block access to its properties. */
import { createContext, useContext } from "react";
import type { BlockProps } from "../../../../domain/email-design/design.ts";
import type { Look } from "../../../../domain/email-design/look.ts";
import { isEmailAddress } from "../../../../domain/email-text.ts";

type AnyProps = { [Type in keyof BlockProps]: keyof BlockProps[Type] }[keyof BlockProps];
export type PropName = Exclude<AnyProps, number | symbol>;

type Props = { readonly [name in PropName]?: unknown };

export interface BlockForm {
  props: Props;
  patch: (change: Props) => void;
  /** Changes the properties as they are at that time, for changes that take long, such as an upload. */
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

/** Returns only texts and numbers, because a template may contain any other value. */
export const asText = (value: unknown, fallback = ""): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : fallback;

const LINK_NAMES = /^(url|website|src|\w+Url)$/;
const WEB_ADDRESS = /^[\p{L}\p{N}-]+(\.[\p{L}\p{N}-]+)+(:\d+)?([/?#]\S*)?$/u;

/**
 * Adds a missing "https://" or "mailto:", because a link in an email doesn't work without it. Properties that aren't
 * links stay as they are.
 */
export function completeLink(name: string, typed: string): string {
  const link = typed.trim();
  if (!LINK_NAMES.test(name)) return typed;
  if (isEmailAddress(link)) return `mailto:${link}`;
  return WEB_ADDRESS.test(link) ? `https://${link}` : typed;
}

interface Typed {
  target: { value: string };
}

export const inputHandlers = (name: string, set: (change: Record<string, string>) => void) => ({
  onChange: ({ target }: Typed) => set({ [name]: target.value }),
  onBlur({ target }: Typed) {
    const completed = completeLink(name, target.value);
    if (completed !== target.value) set({ [name]: completed });
  },
});
