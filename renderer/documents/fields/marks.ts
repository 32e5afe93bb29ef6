/** Every change keeps the boxes inside their page. */
import type { SignerRole, SigningField, SigningTemplate } from "../../../domain/api/documents.ts";
import {
  BEFORE_SENDING_ROLE,
  SIGNER_COLORS,
  SIGNING_FIELDS,
  type SigningFieldType,
} from "../../../domain/signing.ts";
import type { Spot } from "../pdf/pages.tsx";

/** Roles and fields change together, because each field belongs to a role. */
export type Marks = Pick<SigningTemplate, "roles" | "fields">;
export type Box = Pick<SigningField, "x" | "y" | "w" | "h">;

const CLIENT: SignerRole = { key: "client", label: "Client", order: 1 };
export const NO_MARKS: Marks = { roles: [CLIENT], fields: [] };

const MIN_SIZE = { w: 0.015, h: 0.012 };
const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max));

/** Centres the box on the clicked point. */
export function placedAt({ x, y }: Omit<Spot, "page">, type: SigningFieldType): Box {
  const { w, h } = SIGNING_FIELDS[type];
  return movedBy({ x: x - w / 2, y: y - h / 2, w, h }, 0, 0);
}

export const movedBy = (box: Box, right: number, down: number): Box => ({
  ...box,
  x: clamp(box.x + right, 0, 1 - box.w),
  y: clamp(box.y + down, 0, 1 - box.h),
});

export const sizedBy = (box: Box, right: number, down: number): Box => ({
  ...box,
  w: clamp(box.w + right, MIN_SIZE.w, 1 - box.x),
  h: clamp(box.h + down, MIN_SIZE.h, 1 - box.y),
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

let keyCount = 0;
const newKey = () => `${Date.now().toString(36)}${(keyCount++).toString(36)}`;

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

/** Also removes the fields of the role. */
export const withoutRole = ({ roles, fields }: Marks, key: string): Marks => ({
  roles: renumbered(roles.filter((role) => role.key !== key)),
  fields: fields.filter(({ role }) => role !== key),
});

/** Removes fields from pages that a shorter file no longer has. */
export const onPages = ({ roles, fields }: Marks, pages: readonly unknown[]): Marks => ({
  roles,
  fields: fields.filter(({ page }) => page < pages.length),
});

export const hasSignature = ({ fields }: Marks): boolean =>
  fields.some(({ type }) => type === "signature" || type === "initials");

const GREY = "#78716c";

export function signerColour(roles: readonly SignerRole[], key: string): string {
  if (key === BEFORE_SENDING_ROLE) return GREY;
  const index = roles.findIndex((role) => role.key === key);
  return SIGNER_COLORS[Math.max(0, index) % SIGNER_COLORS.length] ?? GREY;
}

/** Returns the signer's name as it is used within a sentence. */
export function signerName(roles: readonly SignerRole[], key: string): string {
  if (key === BEFORE_SENDING_ROLE) return "you, before sending";
  return roles.find((role) => role.key === key)?.label || "signer";
}
