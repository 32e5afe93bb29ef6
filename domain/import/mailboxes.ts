/** Knows which email addresses belong to a whole company, and which columns have further ones. */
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

/** The key of columns such as "Work email". They fill an empty address, otherwise they go to the notes. */
export const MORE_EMAILS = "more_emails";

/** True for "Work email" and "Alternate email". */
export const isFurtherEmail = (header: string): boolean =>
  /\b(alt|alternate|alternative|second|secondary|other|additional|home|work|personal|private|business|billing)\b.*\be ?mails?\b/i.test(
    header.replace(/[_-]/g, " "),
  );

/** True for "info@acme.example" and "office-berlin@acme.example". */
export const isSharedMailbox = (email: string): boolean =>
  SHARED.has(email.toLowerCase().replace(/[^a-z].*/, ""));
