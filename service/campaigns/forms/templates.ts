/** The templates of lead forms. */
import type {
  FormTemplate,
  LeadFormField,
  LeadFormFields,
} from "../../../domain/api/campaigns/forms.ts";

const field = (
  type: LeadFormField["type"],
  label: string,
  more: Partial<LeadFormField> = {},
): LeadFormField => ({ key: "", label, type, required: false, ...more });

const MUST = { required: true };
const PERSON = [
  field("text", "Your name", MUST),
  field("email", "Email", MUST),
  field("phone", "Phone"),
];
const CONSENT = field(
  "checkbox",
  "You may write to me about this. I can change my mind at any time.",
  { consent: "email" },
);

interface Template extends FormTemplate {
  form: Pick<LeadFormFields, "title" | "intro" | "fields" | "submit_label" | "tags">;
}

const TEMPLATES: Template[] = [
  {
    id: "contact-me",
    name: "Contact me",
    description: "Name, email, phone and a message. Fits every website.",
    form: {
      title: "Get in touch",
      intro: "A few lines are enough. You get an answer within two working days.",
      fields: [...PERSON, field("textarea", "How can we help?", MUST), CONSENT],
      submit_label: "Send",
      tags: ["website"],
    },
  },
  {
    id: "quote-request",
    name: "Request a quote",
    description: "What is to be done, where and when, so that you can name a price.",
    form: {
      title: "Tell us about your project",
      intro: "The more we know, the better the first price fits.",
      fields: [
        ...PERSON,
        field("address", "Where is it?"),
        field("date", "When would you like it?"),
        field("textarea", "What would you like done?", MUST),
        CONSENT,
      ],
      submit_label: "Ask for a quote",
      tags: ["quote request"],
    },
  },
  {
    id: "home-valuation",
    name: "Home valuation",
    description: "For owners who want to know what their home is worth.",
    form: {
      title: "What is your home worth?",
      intro: "Tell me a little about it, and I'll look at what sold nearby.",
      fields: [
        ...PERSON,
        field("address", "Address of the home", MUST),
        field("select", "When do you think of selling?", {
          options: ["Now", "Within 6 months", "Later", "Just curious"],
        }),
        CONSENT,
      ],
      submit_label: "Value my home",
      tags: ["seller"],
    },
  },
  {
    id: "buyer-inquiry",
    name: "Buyer inquiry",
    description: "What somebody who looks for a home needs, and by when.",
    form: {
      title: "Find your next home",
      intro: "You hear of homes that fit before they are on every site.",
      fields: [
        ...PERSON,
        field("text", "Where are you looking?"),
        field("text", "Budget"),
        field("select", "Bedrooms", { options: ["1", "2", "3", "4 or more"] }),
        field("textarea", "What else matters to you?"),
        CONSENT,
      ],
      submit_label: "Start looking",
      tags: ["buyer"],
    },
  },
];

export const formTemplates: FormTemplate[] = TEMPLATES.map(({ form: _, ...template }) => template);

export function formFrom(templateId: string): LeadFormFields | undefined {
  const template = TEMPLATES.find(({ id }) => id === templateId);
  return (
    template && {
      ...template.form,
      name: template.name,
      success_message: "Thank you! We'll be in touch soon.",
      create_task: true,
      style: {},
      redirect_url: "",
      status_id: "",
      status_existing: false,
    }
  );
}
