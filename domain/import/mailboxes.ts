import { wordSet } from "../text.ts";

/** The first parts of addresses that belong to a whole company. */
const SHARED = wordSet(
  `accounting accounts accueil admin administracion administratie administration amministrazione atencion billing
  bonjour booking bookings boutique buchhaltung buero buro commercial compta comptabilite comercial contabilidad contact
  contacto contato contatti contatto customerservice direction email empfang enquiries factures facturation feedback
  frontdesk general hallo hello help helpdesk hi hola info infos information inquiries kontakt kundenservice mail mailbox
  main marketing office order orders post praxis rechnung reception recepcion reservation reservations reservierung
  sales secretariat segreteria sekretariat service services shop store studio support team vendas ventas verkauf verwaltung
  welcome zentrale`,
);

/** True for "info@acme.example" and "office-berlin@acme.example". */
export const isSharedMailbox = (email: string): boolean =>
  SHARED.has(email.toLowerCase().replace(/[^a-z].*/, ""));
