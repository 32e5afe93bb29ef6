/** Column headers in other languages, by the field that they mean. */
import { foldText } from "../text.ts";

/** Columns for the person who works at a company. */
export const CONTACT_PERSONS =
  "contact, contact name, contact person, primary contact, main contact";
const FOREIGN_CONTACT_PERSONS =
  "kontakt, nom du contact, ansprechpartner, ansprechpartnerin, ansprechperson, kontaktperson, interlocuteur, contactpersoon, persona de contacto, persona di contatto, referente, pessoa de contato, pessoa de contacto, osoba kontaktowa, kontaktni osoba, kontakt osoba, kapcsolattartó";

const HEADERS = {
  name: `nom complet, nom et prenom, nombre completo, nombre y apellidos, nome completo, kunde, client, cliente, klant, nom, nombre, nome, naam, namn, navn, nom du client, nom client, prenom nom, kundenname, kundenavn, kundnamn, name des kunden, nombre del cliente, nome cliente, nome do cliente, név, teljes név, ügyfél neve, nume, nume complet, nume și prenume, ime, ime i prezime, ime in priimek, ime a priimek, jméno, jméno a příjmení, meno, meno a priezvisko, imię i nazwisko, имя, имя фамилия, фио, име, име и фамилия, ім'я, піб, adı, ad soyad, adı soyadı, isim, όνομα, ονοματεπώνυμο, nimi, vardas, vārds, nama, nama lengkap, nama pelanggan, họ và tên, họ tên, 氏名, 名前, お名前, 姓名, 이름, 성명, ชื่อ, שם, שם מלא, الاسم, الاسم الكامل, denominazione, ${FOREIGN_CONTACT_PERSONS}`,
  first_name:
    "vorname, prenom, prenoms, voornaam, fornamn, fornavn, etunimi, nombre de pila, primeiro nome, imie, keresztnév, utónév, prenume, eesnimi, tên, 名, ชื่อจริง, שם פרטי, الاسم الأول, vorname (adressattyp natürl. person)",
  last_name:
    "nachname, familienname, familienaam, nom de famille, apellido, apellidos, primer apellido, segundo apellido, apellido paterno, apellido materno, cognome, apelido, sobrenome, tussenvoegsel, lastname preposition, achternaam, efternamn, etternavn, efternavn, sukunimi, nazwisko, prijmeni, фамилия, vezetéknév, családnév, prezime, priimek, priezvisko, прізвище, презиме, soyad, soyadı, soyisim, επώνυμο, perekonnanimi, pavardė, uzvārds, họ, 姓, นามสกุล, שם משפחה, اسم العائلة, name (adressattyp natürl. person)",
  email:
    "mail, mail adresse, mailadresse, e mail adresse, email adresse, emailadresse, courriel, adresse mail, adresse email, adresse e mail, adresse electronique, adresse de messagerie, correo, correo electronico, direccion de correo electronico, posta elettronica, indirizzo email, indirizzo e mail, indirizzo posta elettronica, endereco de email, e mailadres, emailadres, e post, epost, e postadress, sahkoposti, adres e mail, почта, эл. почта, электронная почта, e mail cím, email cím, e pošta, e posta, e posta adresi, eposta, elektronska pošta, имейл, ел. поща, ел. пошта, el. paštas, e pasts, e post aadress, メールアドレス, メール, 이메일, 邮箱, 电子邮件, 電子郵件, อีเมล, אימייל, البريد الإلكتروني, e mailová adresa, alamat email",
  phone:
    "telefon, telefonnummer, rufnummer, handy, handynummer, mobil, mobilnummer, mobiltelefon, telefono, telefono movil, movil, celular, cellulare, telefone, telemovel, telefoon, telefoonnummer, mobiel, mobiele telefoon, gsm, portable, telephone portable, telephone mobile, tel. mobile, numero de telephone, puhelin, numer telefonu, komorka, телефон, tel, n° tel, n° de tel, n° telephone, n° de telephone, num tel, tel portable, tel. portable, tel mobile, telefonszám, mobilszám, mobiltelefonszám, număr de telefon, telefon mobil, telefonní číslo, mobilní telefon, telefónne číslo, mobitel, broj telefona, broj mobitela, mobilni telefon, telefonska številka, telefon numarası, cep telefonu, τηλέφωνο, κινητό, κινητό τηλέφωνο, matkapuhelin, puhelinnumero, telefonas, tālrunis, телефонен номер, номер телефона, мобильный телефон, мобилен телефон, мобільний телефон, telepon, no. hp, no hp, nomor hp, nomor telepon, no. telepon, no telefon, điện thoại, số điện thoại, 電話番号, 電話, 携帯, 携帯電話, 电话, 手机, 手机号, 手機, 전화, 전화번호, 휴대폰, 연락처, โทรศัพท์, เบอร์โทร, เบอร์โทรศัพท์, טלפון, נייד, الهاتف, رقم الهاتف, الجوال",
  phone_secondary:
    "festnetz, telefon 2, telefono 2, telefone 2, telephone 2, telefon 3, telefono 3, telefone 3, telephone 3, telephone fixe, fixe, tel fixe, tel. fixe, fixe domicile, tel domicile, tel 2, ufficio, abitazione, particular, vezetékes telefon",
  company:
    "firma, firmenname, unternehmen, organisation, societe, compania, organizacion, entreprise, raison sociale, ragione sociale, razon social, nombre fiscal, empresa, azienda, ditta, societa, bedrijf, bedrijfsnaam, foretag, yritys, selskab, компания, организация, nom de la societe, nom de lentreprise, nom societe, cég, cégnév, firmă, companie, nume firmă, tvrtka, poduzeće, podjetje, společnost, spoločnosť, název firmy, názov firmy, nazwa firmy, фирма, фірма, şirket, firma adı, εταιρεία, επωνυμία, įmonė, uzņēmums, ettevõte, bedrift, firmanavn, företagsnamn, perusahaan, syarikat, công ty, 会社名, 会社, 公司, 회사, 회사명, บริษัท, חברה, الشركة, name (adressattyp unternehmen)",
  position:
    "beruf, funktion, fonction, poste, cargo, puesto, ruolo, qualifica, functie, titel, posizione, beosztás, funcție, stanowisko, должность",
  addr_street:
    "strasse, anschrift, adresse, rechnungsadresse, rechnungsanschrift, postadresse, factuuradres, strasse und hausnummer, rue, direccion, calle, domicilio, indirizzo, via, endereco, rua, logradouro, morada, adres, straat, adress, gata, ulica, адрес, adresse complete, adresse postale, adresse du client, adresse client, adresse chantier, n° et rue, voie, utca, cím, lakcím, utca házszám, adresă, strada, stradă, adresa, ulice, ulice a číslo, naslov, улица, адреса, вулиця, adresi, διεύθυνση, οδός, osoite, katuosoite, lähiosoite, gade, vej, gatuadress, adresas, adrese, aadress, alamat, địa chỉ, 住所, 地址, 주소, ที่อยู่, כתובת, العنوان",
  city: "ort, stadt, wohnort, ville, ciudad, poblacion, localidad, citta, comune, cidade, localidade, plaats, woonplaats, stad, by, miasto, miejscowosc, mesto, город, commune, localite, localita, város, település, helység, oraș, localitate, grad, mjesto, obec, град, місто, şehir, πόλη, kaupunki, postitoimipaikka, paikkakunta, postort, poststed, miestas, pilsēta, linn, kota, bandar, thành phố, 市区町村, 城市, 도시, עיר, المدينة",
  addr_province:
    "bundesland, kanton, bundesland/kanton, prov, provincia, provincia o estado, dep/region, departement, regione, provincie, megye, județ, województwo, область, il, νομός, provinsi, negeri, uf, 都道府県, 省, จังหวัด",
  addr_postal:
    "plz, postleitzahl, code postal, codigo postal, cod. postal, cp, c.p, cap, cep, postnummer, postnr, kod pocztowy, psc, индекс, irányítószám, ir. szám, cod poștal, poštanski broj, poštna številka, smerovací číslo, пощенски код, почтовый индекс, поштовий індекс, індекс, поштенски број, posta kodu, τκ, τ.κ, ταχυδρομικός κώδικας, postinumero, pašto kodas, pasta indekss, postiindeks, sihtnumber, kode pos, poskod, 郵便番号, 邮编, 郵遞區號, 우편번호, รหัสไปรษณีย์, מיקוד, الرمز البريدي",
  addr_country:
    "land, land/region, pays, pays/region, pais o region, pais, paese, nazione, kraj, zeme, страна, ország, țară, država, krajina, země, държава, країна, ülke, χώρα, maa, šalis, valsts, riik, negara, quốc gia, 国, 国家, 국가, ประเทศ, מדינה, البلد",
  notes:
    "notiz, notizen, bemerkung, bemerkungen, anmerkung, anmerkungen, kommentar, remarque, remarques, commentaire, commentaires, notas, nota, observaciones, observacoes, opmerking, opmerkingen, anteckningar, uwagi, notatki, poznamka, комментарии, заметки, notities, megjegyzés, megjegyzések, observații, poznámky, opombe, napomena, napomene, bilješke, примечание, примечания, бележки, забележка, примітки, not, notlar, açıklama, σημειώσεις, παρατηρήσεις, muistiinpanot, huomautukset, notater, noter, bemærkninger, anteckning, pastabos, piezīmes, märkused, catatan, ghi chú, 備考, メモ, 备注, 備註, 비고, 메모, หมายเหตุ, הערות, ملاحظات, e mail 2: adresse, e mail 3: adresse",
  tag: "kategorie, kategorien, schlagworte, gruppe, categorie, etiquette, etiquettes, etiqueta, etiquetas, categoria",
  title:
    "bezeichnung, auftrag, projekt, verkaufschance, titre, intitule, objet, projet, affaire, opportunite, chantier, titulo, proyecto, oportunidad, titolo, progetto, opportunita, verkoopkans",
  source: "provenance, origine, herkunft, quelle, origen, fonte, bron",
  status: "statut, estado, stato",
  // If a header is missing here, people get messages that they have refused.
  opted_out:
    "ne pas contacter, ne pas appeler, ne pas demarcher, desabonne, desabonne(e), desabonnes, desabonnement, desinscrit, desinscrit(e), desinscrits, desinscription, opposition, stop sms, stop email, stop pub, abgemeldet, nicht kontaktieren, keine werbung, werbesperre, widerspruch, no contactar, dado de baja, non contattare, disiscritto, nao contactar, descadastrado, niet contacteren, uitgeschreven, afgemeld, abgemeldet am, abmeldedatum, afmelddatum, desabonne le, desinscrit le, date de desabonnement, date de desinscription, uitgeschreven op",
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
    foldText(headers)
      .split(", ")
      .map((header) => [header, key as ForeignKey] as const),
  ),
);

/** Expects a header from `foldText` that has spaces in place of hyphens and underscores. */
export const foreignKeyOf = (header: string): ForeignKey | undefined => KEYS.get(header);

const LAST_NAME =
  "nom|apellidos?|cognome|(?:nach|familien)?name|achternaam|efternamn|last name|surname|family name|nume|nazwisko|prijmeni|priezvisko|prezime|priimek|фамилия";
const FIRST_NAME =
  "prenoms?|nombres?|nome|vorname|voornaam|fornamn|first name|given name|prenume|imie|jmeno|meno|ime|имя";
/** In these languages, all names begin with the last name. */
const WHOLE_NAMES = foldText(
  "név|teljes név|ügyfél neve|фио|піб|họ và tên|họ tên|氏名|名前|お名前|姓名|이름|성명",
);

/** The key of a column with full names that begin with the last name. */
export const LAST_NAME_FIRST = "name:last name first";

/** True for "Nom et prénom". Such a column contains "Duval Marta". */
export const isLastNameFirst = (header: string): boolean => LAST_NAME_FIRST_HEADER.test(header);
const LAST_NAME_FIRST_HEADER = new RegExp(
  `^(?:${WHOLE_NAMES}|(?:${LAST_NAME})[ ,/&+]+(?:(?:et|y|e|und|en|och|and|si|i|a|in|и) )?(?:${FIRST_NAME}))$`,
);

/** The key of a column such as "Client". Such a name counts only if the row has no other. */
export const CUSTOMER_NAME = "name:customer";
/** The key of companies in a column that also lists private people. */
export const CUSTOMER_COMPANY = "company:customer";

/** Whether some of these columns can name a company. "Client" alone is always the person. */
export const hasCompanies = (columns: readonly (string | null)[]): boolean =>
  columns.includes("company") ||
  columns.includes(CUSTOMER_COMPANY) ||
  (columns.includes(CUSTOMER_NAME) &&
    columns.some(
      (key) => key && ["name", "first_name", "last_name", LAST_NAME_FIRST].includes(key),
    ));

/**
 * True for whole names under "Client" and "Kunde". In lists that also name a person, these are mostly the companies for
 * which the people work.
 */
export const isCustomer = (header: string): boolean =>
  /customer|client|kund|klant|denominazione/.test(header);

const CONTACT_PERSON = new Set(
  foldText(`${CONTACT_PERSONS}, ${FOREIGN_CONTACT_PERSONS}`).split(", "),
);
/** True for "Contact name". What another column calls "Name" may then be the company. */
export const isContactPerson = (header: string): boolean => CONTACT_PERSON.has(header);

/** True for "Ragione sociale", under which bookkeeping programs also write private people. */
export const isLegalName = (header: string): boolean =>
  /^(ragione sociale|razon social|raison sociale|nombre fiscal)$/.test(header);

const FOR_INVOICES =
  "facturation|facturacion|fatturazione|faturacao|faturamento|cobranca|rechnung|factuur";
/** True for "Adresse de facturation" and "Rechnungsadresse". */
export const isForInvoices = (header: string): boolean => new RegExp(FOR_INVOICES).test(header);

const HOME_OR_WORK_PREFIXES =
  "home|work|business|office|mailing|billing|default address|primary|physical|postal|po|sa|customer|client|contact|address 1|werkadres,?|huisadres,?";
const HOME_OR_WORK_SUFFIXES = `geschaftlich|dienstlich|privat|bureau|domicile|professionnel|personnel|(?:d[ei] )?(?:${FOR_INVOICES})|(?:del? )?trabajo|particular|uff\\.|ab\\.|op werk|thuis|home|work|de residencia|(?:do endereco )?(?:comercial|residencial)`;
const HOME_OR_WORK = new RegExp(
  `^(?:${HOME_OR_WORK_PREFIXES}) | \\(?(?:${HOME_OR_WORK_SUFFIXES})\\)?$`,
  "g",
);

/** Removes words for home and work from a header. */
export const withoutHomeOrWork = (header: string): string => header.replace(HOME_OR_WORK, "");
