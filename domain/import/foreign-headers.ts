/** Column headers in other languages, by the field that they mean. They are written as `foldText` returns them. */
const HEADERS = {
  name: "nom complet, nom et prenom, nombre completo, nombre y apellidos, nome completo, kontakt, kunde, client, cliente, klant, nom, nombre, nome, naam, namn, navn, nom du client, nom client, nom du contact, prenom nom, kundenname, name des kunden, nombre del cliente, nome cliente, nome do cliente",
  first_name:
    "vorname, prenom, voornaam, fornamn, fornavn, etunimi, nombre de pila, primeiro nome, imie, jmeno, имя",
  last_name:
    "nachname, familienname, nom de famille, apellido, apellidos, primer apellido, segundo apellido, apellido paterno, apellido materno, cognome, apelido, sobrenome, tussenvoegsel, achternaam, efternamn, etternavn, efternavn, sukunimi, nazwisko, prijmeni, фамилия",
  email:
    "mail, mail adresse, mailadresse, e mail adresse, email adresse, emailadresse, courriel, adresse mail, adresse email, adresse e mail, adresse electronique, adresse de messagerie, correo, correo electronico, direccion de correo electronico, posta elettronica, indirizzo email, indirizzo e mail, indirizzo posta elettronica, endereco de email, e mailadres, emailadres, e post, epost, e postadress, sahkoposti, adres e mail, почта, эл. почта, электронная почта",
  phone:
    "telefon, telefonnummer, rufnummer, handy, handynummer, mobil, mobilnummer, mobiltelefon, telefono, telefono movil, movil, celular, cellulare, telefone, telemovel, telefoon, telefoonnummer, mobiel, mobiele telefoon, gsm, portable, telephone portable, telephone mobile, tel. mobile, numero de telephone, puhelin, numer telefonu, komorka, телефон, tel, n° tel, n° de tel, n° telephone, n° de telephone, num tel, tel portable, tel. portable, tel mobile",
  phone_secondary:
    "festnetz, telefon 2, telefono 2, telefone 2, telephone 2, telefon 3, telefono 3, telefone 3, telephone 3, telephone fixe, fixe, tel fixe, tel. fixe, fixe domicile, tel domicile, tel 2",
  company:
    "firma, firmenname, unternehmen, organisation, societe, compania, organizacion, entreprise, raison sociale, empresa, azienda, ditta, societa, bedrijf, bedrijfsnaam, foretag, yritys, selskab, компания, организация, nom de la societe, nom de lentreprise, nom societe",
  position: "beruf, funktion, fonction, poste, cargo, puesto, ruolo, qualifica, functie, titel",
  addr_street:
    "strasse, anschrift, adresse, strasse und hausnummer, rue, direccion, calle, domicilio, indirizzo, via, endereco, morada, adres, straat, adress, gata, ulica, адрес, adresse complete, adresse postale, adresse du client, adresse client, adresse chantier, n° et rue, voie",
  city: "ort, stadt, wohnort, ville, ciudad, poblacion, localidad, citta, comune, cidade, plaats, woonplaats, stad, by, miasto, miejscowosc, mesto, город, commune, localite, localita",
  addr_province:
    "bundesland, kanton, bundesland/kanton, provincia, provincia o estado, dep/region, departement, regione, provincie",
  addr_postal:
    "plz, postleitzahl, code postal, codigo postal, cp, c.p, cap, cep, postnummer, postnr, kod pocztowy, psc, индекс",
  addr_country:
    "land, land/region, pays, pays/region, pais o region, pais, paese, kraj, zeme, страна",
  notes:
    "notiz, notizen, bemerkung, bemerkungen, anmerkung, anmerkungen, kommentar, remarque, remarques, commentaire, commentaires, notas, nota, observaciones, observacoes, opmerking, opmerkingen, anteckningar, uwagi, notatki, poznamka, комментарии, заметки",
  tag: "kategorie, kategorien, schlagworte, gruppe, categorie, etiquette, etiquettes, etiqueta, etiquetas, categoria",
  title:
    "bezeichnung, auftrag, projekt, verkaufschance, titre, intitule, objet, projet, affaire, opportunite, chantier, titulo, proyecto, oportunidad, titolo, progetto, opportunita, verkoopkans",
  source: "provenance, origine, herkunft, quelle, origen, fonte, bron",
  status: "statut, estado, stato",
  // If a header is missing here, people get messages that they have refused.
  opted_out:
    "ne pas contacter, ne pas appeler, ne pas demarcher, desabonne, desabonne(e), desabonnes, desabonnement, desinscrit, desinscrit(e), desinscrits, desinscription, opposition, stop sms, stop email, stop pub, abgemeldet, nicht kontaktieren, keine werbung, werbesperre, widerspruch, no contactar, dado de baja, non contattare, disiscritto, nao contactar, descadastrado, niet contacteren, uitgeschreven, afgemeld, abgemeldet am, abmeldedatum, desabonne le, desinscrit le, date de desabonnement, date de desinscription, uitgeschreven op",
  industry: "branche, secteur, secteur dactivite, activite, metier, sector, rubro, settore, ramo",
  website:
    "webseite, internetseite, homepage, site web, site internet, sitio web, pagina web, sito web, sito internet",
  stage: "phase, etape, etapa, fase",
  value:
    "wert, betrag, summe, preis, montant, valeur, prix, importe, valor, monto, precio, importo, valore, prezzo, bedrag, belopp",
  close_date:
    "abschlussdatum, date de cloture, fecha de cierre, data di chiusura, data de fechamento, sluitingsdatum",
} as const;

export type ForeignKey = keyof typeof HEADERS;

const KEYS = new Map(
  Object.entries(HEADERS).flatMap(([key, headers]) =>
    headers.split(", ").map((header) => [header, key as ForeignKey] as const),
  ),
);

/** Expects a header from `foldText` that has spaces in place of hyphens and underscores. */
export const foreignKeyOf = (header: string): ForeignKey | undefined => KEYS.get(header);

const LAST_NAME =
  "nom|apellidos?|cognome|(?:nach|familien)?name|achternaam|efternamn|last name|surname|family name";
const FIRST_NAME = "prenoms?|nombres?|nome|vorname|voornaam|fornamn|first name|given name";

/** The key of a column with full names that begin with the last name. */
export const LAST_NAME_FIRST = "name:last name first";

/** True for "Nom et prénom". Such a column contains "Duval Marta". */
export const isLastNameFirst = (header: string): boolean => LAST_NAME_FIRST_HEADER.test(header);
const LAST_NAME_FIRST_HEADER = new RegExp(
  `^(?:${LAST_NAME})[ ,/&+]+(?:(?:et|y|e|und|en|och|and) )?(?:${FIRST_NAME})$`,
);

const HOME_OR_WORK_PREFIXES = "home|work|business|office|mailing|billing|default address|primary";
const HOME_OR_WORK_SUFFIXES =
  "geschaftlich|dienstlich|privat|bureau|domicile|professionnel|personnel|(?:del? )?trabajo|particular|uff\\.|ab\\.|op werk|thuis";
const HOME_OR_WORK = new RegExp(
  `^(?:${HOME_OR_WORK_PREFIXES}) | \\(?(?:${HOME_OR_WORK_SUFFIXES})\\)?$`,
  "g",
);

/** Removes words for home and work from a header. */
export const withoutHomeOrWork = (header: string): string => header.replace(HOME_OR_WORK, "");
