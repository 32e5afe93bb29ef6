import type { ReactNode } from "react";

const FIELDS: [code: string, about: ReactNode][] = [
  [
    "entity.<column>",
    "Any column on whatever the trigger fired on — entity.email, entity.city, entity.source, entity.last_contacted_at",
  ],
  [
    "contact.<column>",
    "The contact this run is about. On a deal, task or note that is its contact; on a contact it is the same as entity.",
  ],
  [
    "entity.tags",
    <>
      Their tags. Use with <i>includes tag</i>.
    </>,
  ],
  ["cf.<key>", "One of your custom fields, by key"],
  ["trigger.event", "The event name, e.g. contact.created"],
  ["steps.<id>.output.<key>", "Output from an earlier step in this run"],
];

const COMPARISONS: typeof FIELDS = [
  [
    "older than (days)",
    "Value is a day count — entity.last_contacted_at older than 30 (includes never contacted)",
  ],
];

const EXAMPLES: typeof FIELDS = [
  ["entity.source · equals · website", "Only contacts that came from the site"],
  ["entity.phone · is set", "Skip contacts with no number, so an SMS step can’t fail"],
  ["entity.tags · includes tag · VIP", "VIP contacts only"],
  ["entity.value_cents · greater than · 500000", "Deals over $5,000"],
  [
    "entity.last_contacted_at · older than (days) · 30",
    "Nobody has touched them in a month (includes never contacted)",
  ],
];

export const ConditionReference = () => (
  <div className="mt-2 flex flex-col gap-3 rounded-md bg-quiet p-3 text-small">
    <Group title="Fields" rows={FIELDS} />
    <Group title="Comparisons" rows={COMPARISONS}>
      Text ones are case-insensitive. Numeric ones compare as numbers when both sides are numbers,
      and as dates when both are timestamps.
    </Group>
    <Group title="Examples" rows={EXAMPLES} />
  </div>
);

interface GroupProps {
  title: string;
  rows: typeof FIELDS;
  children?: ReactNode;
}

const Group = ({ title, rows, children }: GroupProps) => (
  <section>
    <h4 className="mb-1 font-semibold">{title}</h4>
    {children && <p className="mb-1.5 text-second">{children}</p>}
    <ul className="flex flex-col gap-1.5">
      {rows.map(([code, about]) => (
        <li key={code}>
          <code className="mr-1.5 rounded-sm bg-fill px-1.5 py-0.5 font-sans text-[11.5px]">
            {code}
          </code>
          <span className="text-second">{about}</span>
        </li>
      ))}
    </ul>
  </section>
);
