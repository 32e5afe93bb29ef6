/** Typesets the certificate, which lists who signed, when and from where. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Paper } from "../../../domain/paper.ts";
import { typeset } from "../../core/paper/typeset.ts";

export interface Certificate extends Pick<Paper, "size"> {
  title: string;
  facts: { label: string; value: string }[];
  signers: { name: string; about: string; did: string[] }[];
  history: { at: string; text: string }[];
}

const TEMPLATE = readFileSync(join(import.meta.dirname, "certificate.typ"), "utf8");

export const setCertificate = (certificate: Certificate): Uint8Array =>
  typeset(TEMPLATE, certificate);
