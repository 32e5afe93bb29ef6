/**
 * A template is filled in for whom the message goes to at that moment. Once it goes to somebody else, it is filled in anew;
 * what was edited since can't be, and says for whom it was.
 */

type Texts<Field extends string> = Record<Field, string>;

export interface FilledFor<Field extends string> {
  /** Null while nobody is known: the placeholders stay, and sending fills them. */
  id: string | null;
  name: string;
  fill: (texts: Texts<Field>) => Texts<Field>;
}

/** Of each field, what was chosen, and what it became for whom. */
export type Filled<Field extends string> = Record<
  Field,
  { template: string; text: string; id: string | null; name: string }
>;

export function fillIn<Field extends string>(
  template: Texts<Field>,
  { id, name, fill }: FilledFor<Field>,
): Filled<Field> {
  const texts = id ? fill(template) : template;
  return eachOf(template, (field) => ({ template: template[field], text: texts[field], id, name }));
}

export const textsOf = <Field extends string>(filled: Filled<Field>): Texts<Field> =>
  eachOf(filled, (field) => filled[field].text);

export const FilledForNote = ({ name }: { name: string }) => (
  <p role="status" className="text-small text-warning">
    The text was filled in for {name}. Check it before you send it.
  </p>
);

interface Anew<Field extends string> {
  texts: Texts<Field>;
  filled: Filled<Field>;
  /** For whom the rest was filled in, where that is somebody else. */
  other: string | null;
}

/** `now` is what stands in the fields. */
export function fillAnew<Field extends string>(
  filled: Filled<Field>,
  now: Texts<Field>,
  reader: FilledFor<Field>,
): Anew<Field> {
  const template = eachOf(filled, (field) => filled[field].template);
  const fresh = fillIn(template, reader);
  const isEdited = (field: Field) => now[field] !== filled[field].text;
  const next = eachOf(filled, (field) =>
    isEdited(field) && fresh[field].text !== filled[field].text ? filled[field] : fresh[field],
  );
  const left = (Object.keys(next) as Field[]).find(
    (field) => next[field].id && next[field].id !== reader.id && now[field].trim(),
  );
  return {
    texts: eachOf(filled, (field) => (isEdited(field) ? now[field] : next[field].text)),
    filled: next,
    other: left ? next[left].name : null,
  };
}

function eachOf<Field extends string, Value>(
  fields: Record<Field, unknown>,
  make: (field: Field) => Value,
): Record<Field, Value> {
  const names = Object.keys(fields) as Field[];
  return Object.fromEntries(names.map((field) => [field, make(field)])) as Record<Field, Value>;
}
