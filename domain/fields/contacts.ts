/** See `table.ts`. */
import type { FileField } from "./table.ts";

interface ContactField extends FileField {
  /**
   * What happens to the value of the contact that is merged into another one. It always fills an empty field. If the
   * values differ, "noted" adds it to the notes. "own" means that the merge has a special rule.
   */
  merge: "fills" | "noted" | "own";
}

export const CONTACT_FIELDS = {
  first_name: {
    title: "First name",
    type: "line",
    headers: "first name, firstname, first, given name, forename",
    printed: false,
    merge: "own",
  },
  last_name: {
    title: "Last name",
    type: "line",
    headers: "last name, lastname, last, surname, family name, co./last name",
    printed: false,
    merge: "fills",
  },
  email: {
    title: "Email",
    type: "line",
    maxLength: 320,
    headers:
      "email, email address, e mail, e mail address, primary email, email 1, e mail 1, e mail 1 value",
    printed: true,
    merge: "noted",
  },
  phone: {
    title: "Phone",
    type: "phone",
    maxLength: 100,
    headers:
      "phone, phone number, telephone, telephone number, tel, mobile, mobile phone, mobile number, cell, cell phone, primary phone, phone 1, phone 1 value",
    printed: true,
    merge: "own",
  },
  phone_secondary: {
    title: "Phone 2",
    type: "phone",
    maxLength: 100,
    headers:
      "phone 2, phone2, phone secondary, secondary phone, work phone, business phone, home phone, other phone, landline, office phone, office, phone 2 value, phone 3, phone3, phone 3 value, phone 4, phone4, phone 4 value, phone 5, phone 5 value",
    printed: false,
    merge: "own",
  },
  primary_phone: {
    title: "Number for texts",
    type: ["phone", "phone_secondary"],
    headers: null,
    printed: false,
    merge: "own",
  },
  preferred_twilio_number_id: {
    title: "Preferred SMS sender",
    type: "link",
    headers: null,
    printed: false,
    merge: "fills",
  },
  company_id: { title: "Company", type: "link", headers: null, printed: false, merge: "fills" },
  position: {
    title: "Position",
    type: "line",
    headers: "position, title, job title, role, organization title, organization 1 title",
    printed: false,
    merge: "noted",
  },
  city: {
    title: "City",
    type: "line",
    headers: "city, location, town, address 1 city",
    printed: true,
    merge: "noted",
  },
  source: {
    title: "Source",
    type: "line",
    headers: "source, lead source",
    printed: true,
    merge: "noted",
  },
  notes: {
    title: "Notes",
    type: "text",
    maxLength: 200_000,
    // A second address has no field of its own.
    headers:
      "notes, note, memo, comment, comments, remark, remarks, description, email 2, secondary email, e mail 2 value, e mail 2 address, address 2 formatted, address 3 formatted, other street, other city, other state, other postal code",
    printed: false,
    merge: "noted",
  },
  avatar_color: {
    title: "Colour",
    type: "line",
    maxLength: 20,
    headers: null,
    printed: false,
    merge: "fills",
  },
  ilvy_briefing: {
    title: "Briefing",
    type: "text",
    headers: null,
    printed: false,
    merge: "noted",
  },
  status_id: { title: "Status", type: "link", headers: null, printed: false, merge: "fills" },
} as const satisfies Record<string, ContactField>;
