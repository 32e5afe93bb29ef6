/** The templates of campaigns. */
import { button, email, heading, paragraphs, tagged, template } from "./blocks.ts";

const HI = "Hi {{contact.first_name|there}},";

export const CAMPAIGNS = [
  template({
    id: "welcome-series",
    name: "Welcome series",
    channel: "email",
    vertical: "Any business",
    description: "Three mails over ten days that say who you are, what you do and how to begin.",
    audience_filter: tagged("lead"),
    content: email(
      "Good to meet you, {{contact.first_name}}",
      "What to expect from us",
      heading("Thanks for getting in touch"),
      paragraphs(
        HI,
        "It's {{user.name}} from {{user.business_name}}. Over the next days I'll send you two short mails with what our customers ask most.",
        "If something can't wait, just reply to this mail. It comes straight to me.",
      ),
    ),
    suggested_steps: [
      {
        delay_days: 3,
        channel: "email",
        content: email(
          "How we work",
          "From the first call to the finished job",
          paragraphs(
            HI,
            "People often ask how it goes with us. First we talk about what you need, then you get a clear price, and nothing begins before you say yes.",
            "What would you like to have done first?",
          ),
        ),
      },
      {
        delay_days: 7,
        channel: "email",
        content: email(
          "Shall we find a time?",
          "A quarter of an hour is enough",
          paragraphs(
            HI,
            "A short call usually answers more than ten mails. Pick a time that suits you.",
          ),
          button("Pick a time"),
        ),
      },
    ],
  }),
  template({
    id: "win-back",
    name: "Win back past customers",
    channel: "email",
    vertical: "Any business",
    description: "One friendly mail to people who haven't been with you for a while.",
    audience_filter: tagged("past customer"),
    content: email(
      "It's been a while, {{contact.first_name}}",
      "How have you been?",
      paragraphs(
        HI,
        "It has been some time since we worked together, and I wanted to ask how everything holds up.",
        "If there is something to mend, renew or begin, reply to this mail and I'll make time for you.",
        "{{user.name}}",
      ),
    ),
  }),
  template({
    id: "review-request",
    name: "Ask for a review",
    channel: "email",
    vertical: "Any business",
    description: "Asks happy customers for two sentences in public.",
    audience_filter: tagged("customer"),
    content: email(
      "Would you tell others how it went?",
      "It takes a minute",
      paragraphs(
        HI,
        "Thank you for choosing {{user.business_name}}. Two honest sentences from you help others to decide, and help us more than any advertisement.",
      ),
      button("Write a review"),
    ),
  }),
  template({
    id: "seasonal-service",
    name: "Seasonal check-up",
    channel: "email",
    vertical: "Home services",
    description: "Reminds customers of the service that is due before the season turns.",
    audience_filter: tagged("customer"),
    content: email(
      "Ready for the new season?",
      "The calendar fills up quickly",
      heading("Before everybody calls at once"),
      paragraphs(
        HI,
        "Now is the best time for a check-up: small things are still small, and there are free days in the calendar.",
        "Reply with a day that suits you, or book it yourself.",
      ),
      button("Book a visit"),
    ),
  }),
  template({
    id: "buyer-nurture",
    name: "Home buyer series",
    channel: "email",
    vertical: "Real estate",
    description: "Three mails that take a buyer from the first thought to the first viewing.",
    audience_filter: tagged("buyer"),
    content: email(
      "Your first step to a new home",
      "What to settle before the first viewing",
      paragraphs(
        HI,
        "Before you look at houses, three numbers help: what you want to pay a month, what you have put aside, and what a lender says. Shall we go through them together?",
      ),
    ),
    suggested_steps: [
      {
        delay_days: 4,
        channel: "email",
        content: email(
          "What do you really need in a house?",
          "A list that saves weekends",
          paragraphs(
            HI,
            "Write down five things that the house must have and five that would be nice. Send me the list, and you'll only see houses that fit it.",
          ),
        ),
      },
      {
        delay_days: 6,
        channel: "sms",
        content: {
          body: "Hi {{contact.first_name|there}}, {{user.name}} here. I have a few homes in mind for you. Shall I send them?",
        },
      },
    ],
  }),
  template({
    id: "appointment-reminder",
    name: "Time for your next appointment",
    channel: "sms",
    vertical: "Health and beauty",
    description: "A short text to regulars whose next visit is due.",
    audience_filter: tagged("regular"),
    content: {
      body: "Hi {{contact.first_name|there}}, it's {{user.business_name}}. Your next appointment is due. Reply with a day that suits you and we'll find a time.",
    },
  }),
  template({
    id: "short-notice",
    name: "Free spot this week",
    channel: "sms",
    vertical: "Any business",
    description: "Fills a gap in the calendar by text.",
    content: {
      body: "Hi {{contact.first_name|there}}, we have a free spot this week at {{user.business_name}}. Would you like it? The first to reply gets it.",
    },
  }),
  template({
    id: "quote-follow-up",
    name: "Follow up on a quote",
    channel: "sms",
    vertical: "Home services",
    description: "Two texts to people who have your quote and haven't decided.",
    audience_filter: tagged("quoted"),
    content: {
      body: "Hi {{contact.first_name|there}}, {{user.name}} from {{user.business_name}}. Did our quote answer everything? I'm happy to go through it with you.",
    },
    suggested_steps: [
      {
        delay_days: 5,
        channel: "sms",
        content: {
          body: "Hi {{contact.first_name|there}}, shall I keep a place in the calendar for your job? A short yes or no is enough.",
        },
      },
    ],
  }),
];
