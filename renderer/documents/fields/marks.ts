/** Who signs a document and what is asked of them, and every change to it. Boxes always lie inside their page. */
import type { SignerRole, SigningField, SigningTemplate } from "../../../domain/api/documents.ts";
import {
  BEFORE_SENDING_ROLE,
  SIGNER_COLORS,
  SIGNING_FIELDS,
  type SigningFieldType,
} from "../../../domain/signing.ts";
import type { Spot } from "../pdf/pages.tsx";

/** They change together: a field is always somebody's. */
export type Marks = Pick<SigningTemplate, "roles" | "fields">;
export type Box = Pick<SigningField, "x" | "y" | "w" | "h">;

const CLIENT: SignerRole = { key: "client", label: "Client", order: 1 };
export const NO_MARKS: Marks = { roles: [CLIENT], fields: [] };

const LEAST = { w: 0.015, h: 0.012 };
const within = (value: number, least: number, most: number) =>
  Math.max(least, Math.min(value, most));

/** Its middle is where the user pressed. */
export function placedAt({ x, y }: Omit<Spot, "page">, type: SigningFieldType): Box {
  const { w, h } = SIGNING_FIELDS[type];
  return movedBy({ x: x - w / 2, y: y - h / 2, w, h }, 0, 0);
}

export const movedBy = (box: Box, right: number, down: number): Box => ({
  ...box,
  x: within(box.x + right, 0, 1 - box.w),
  y: within(box.y + down, 0, 1 - box.h),
});

export const sizedBy = (box: Box, right: number, down: number): Box => ({
  ...box,
  w: within(box.w + right, LEAST.w, 1 - box.x),
  h: within(box.h + down, LEAST.h, 1 - box.y),
});

export const newField = (
  type: SigningFieldType,
  role: string,
  { page, ...spot }: Spot,
): SigningField => ({
  id: `f${newKey()}`,
  type,
  role,
  page,
  ...placedAt(spot, type),
  required: type !== "checkbox",
  label: null,
});

let made = 0;
const newKey = () => `${Date.now().toString(36)}${(made++).toString(36)}`;

/** The sender signs last. */
function renumbered(roles: SignerRole[]): SignerRole[] {
  const others = roles.filter(({ is_sender }) => !is_sender);
  const sender = roles.filter(({ is_sender }) => is_sender);
  return [...others, ...sender].map((role, at) => ({ ...role, order: at + 1 }));
}

export function withSigner({ roles, fields }: Marks): Marks & { added: string } {
  const count = roles.filter(({ is_sender }) => !is_sender).length + 1;
  const added = { key: `signer${newKey()}`, label: `Signer ${count}`, order: count };
  return { roles: renumbered([...roles, added]), fields, added: added.key };
}

export const SENDER: SignerRole = { key: "me", label: "Me", order: 2, is_sender: true };

export const withSender = ({ roles, fields }: Marks): Marks => ({
  roles: renumbered([...roles, SENDER]),
  fields,
});

/** With all that was asked of them. */
export const withoutRole = ({ roles, fields }: Marks, key: string): Marks => ({
  roles: renumbered(roles.filter((role) => role.key !== key)),
  fields: fields.filter(({ role }) => role !== key),
});

/** A shorter file has no place for some of the fields. */
export const onPages = ({ roles, fields }: Marks, pages: readonly unknown[]): Marks => ({
  roles,
  fields: fields.filter(({ page }) => page < pages.length),
});

export const hasSignature = ({ fields }: Marks): boolean =>
  fields.some(({ type }) => type === "signature" || type === "initials");

const GREY = "#78716c";

export function signerColour(roles: readonly SignerRole[], key: string): string {
  if (key === BEFORE_SENDING_ROLE) return GREY;
  const place = roles.findIndex((role) => role.key === key);
  return SIGNER_COLORS[Math.max(0, place) % SIGNER_COLORS.length] ?? GREY;
}

/** As sentences name them. */
export function signerName(roles: readonly SignerRole[], key: string): string {
  if (key === BEFORE_SENDING_ROLE) return "you, before sending";
  return roles.find((role) => role.key === key)?.label || "signer";
}
