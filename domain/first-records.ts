/**
 * The templates and views of a new account. Each new computer stores them too, but doesn't send them to the account.
 * Otherwise templates that the user has deleted or renamed would come back with each new computer.
 */
export const FIRST_TEMPLATES = [
  {
    name: "Initial outreach",
    body: "Hi {{first_name}}, my name's {{my_name}}. We don't know each other but I've been working hard on a project I think you might be interested in. Mind if I share?",
  },
  {
    name: "Follow-up · 3 days",
    body: "Hey {{first_name}}, just wanted to bump my last message in case it got buried. No pressure either way.",
  },
  {
    name: "Warm check-in",
    body: "Hi {{first_name}}, hope things are going well. Just thinking of you — let me know if there's anything I can help with.",
  },
  { name: "Thank you", body: "Thanks {{first_name}}, really appreciate it. Talk soon." },
];

/** Views of the contact list. */
export const FIRST_VIEWS = [
  firstView("Priority clients", "#F59E0B", "seed-priority", ["High Priority"]),
  firstView("Active leads", "#0EA5E9", "seed-leads", ["Lead", "Hot", "Warm"]),
].map((view, i) => ({ ...view, position: i + 1 }));

function firstView(name: string, color: string, id: string, value: string[]) {
  const conditions = [{ id, fieldKey: "tags", operator: "in", value }];
  return { name, color, filter_json: JSON.stringify({ conditions }) };
}
