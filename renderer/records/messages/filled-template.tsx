/**
 * Fills templates with the recipient's data. When the recipient changes, the template is filled in again. Text that the
 * user has edited can't be, so a note says for whom it was written.
 */

type Texts<Field extends string> = Record<Field, string>;

export interface Recipient<Field extends string> {
  /** Null without a recipient. The placeholders stay then, and are filled in when the message is sent. */
  id: string | null;
  name: string;
  fill: (texts: Texts<Field>) => Texts<Field>;
}

/** For each field, the template, the text made from it, and its recipient. */
export type Filled<Field extends string> = Record<
  Field,
  { template: string; text: string; id: string | null; name: string }
>;

export function fillIn<Field extends string>(
  template: Texts<Field>,
  { id, name, fill }: Recipient<Field>,
): Filled<Field> {
  const texts = id ? fill(template) : template;
  return mapFields(template, (field) => ({
    template: template[field],
    text: texts[field],
    id,
    name,
  }));
}

export const textsOf = <Field extends string>(filled: Filled<Field>): Texts<Field> =>
  mapFields(filled, (field) => filled[field].text);

export const FilledForNote = ({ name }: { name: string }) => (
  <p role="status" className="text-small text-warning">
    The text was filled in for {name}. Check it before you send it.
  </p>
);

interface Refilled<Field extends string> {
  texts: Texts<Field>;
  filled: Filled<Field>;
  /** The former recipient, if edited text was filled in for them. */
  formerRecipient: string | null;
}

/** `now` is the current text of the fields. */
export function refill<Field extends string>(
  filled: Filled<Field>,
  now: Texts<Field>,
  recipient: Recipient<Field>,
): Refilled<Field> {
  const template = mapFields(filled, (field) => filled[field].template);
  const fresh = fillIn(template, recipient);
  const isEdited = (field: Field) => now[field] !== filled[field].text;
  const next = mapFields(filled, (field) =>
    isEdited(field) && fresh[field].text !== filled[field].text ? filled[field] : fresh[field],
  );
  const leftField = (Object.keys(next) as Field[]).find(
    (field) => next[field].id && next[field].id !== recipient.id && now[field].trim(),
  );
  return {
    texts: mapFields(filled, (field) => (isEdited(field) ? now[field] : next[field].text)),
    filled: next,
    formerRecipient: leftField ? next[leftField].name : null,
  };
}

function mapFields<Field extends string, Value>(
  fields: Record<Field, unknown>,
  make: (field: Field) => Value,
): Record<Field, Value> {
  const names = Object.keys(fields) as Field[];
  return Object.fromEntries(names.map((field) => [field, make(field)])) as Record<Field, Value>;
}
