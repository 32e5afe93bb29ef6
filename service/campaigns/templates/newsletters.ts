/** The templates of newsletters. The user replaces the texts in square brackets. */
import type { MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import type { StoredBlock } from "../../../domain/email-design/design.ts";
import { CARD, email, heading, paragraphs, section, template } from "./blocks.ts";

const HI = "Hi {{contact.first_name|there}},";

const issue = (subject: string, preheader: string, ...blocks: StoredBlock[]): MessageContent => ({
  ...email(subject, preheader, ...blocks, CARD),
  kind: "newsletter",
});

const listing = (status: string): StoredBlock => ({
  type: "listing_card",
  props: { status, price: "[Price]", address: "[Address]", buttonText: "View listing" },
});

const newsletter = (
  id: string,
  name: string,
  vertical: string,
  description: string,
  content: MessageContent,
) => template({ id, name, channel: "email", vertical, description, content });

/** Templates for any business come first. */
export const NEWSLETTERS = [
  newsletter(
    "seasonal-tips",
    "Seasonal tips",
    "Any business",
    "Three useful tips for the season, and what is new with you.",
    issue(
      "Three tips for the season",
      "Small things that save trouble later",
      heading("Good to know this season"),
      paragraphs(HI, "Three things that our customers are glad to have done in time:"),
      section("1. [First tip]"),
      paragraphs("[Why it matters, and how to do it]"),
      section("2. [Second tip]"),
      paragraphs("[Why it matters, and how to do it]"),
      section("3. [Third tip]"),
      paragraphs("[Why it matters, and how to do it]"),
    ),
  ),
  newsletter(
    "personal-letter",
    "Personal letter",
    "Any business",
    "A plain letter, as you would write it to a friend.",
    issue(
      "A few lines from {{user.name}}",
      "What we have been up to",
      paragraphs(
        HI,
        "[What has happened since your last letter]",
        "[One thing that you are proud of, or have learned]",
        "How are things with you? I read every reply.",
        "{{user.name}}",
      ),
    ),
  ),
  newsletter(
    "market-update",
    "Monthly market update",
    "Real estate",
    "Three figures, what they mean, and a home or two.",
    issue(
      "Your market this month",
      "What homes near you sell for",
      heading("Your local market"),
      paragraphs(HI, "Here is how the market moved in the last weeks, in three numbers."),
      {
        type: "market_stats",
        props: {
          title: "This month",
          stats: [
            { label: "Average price", value: "[Price]", change: "" },
            { label: "Days on market", value: "[Days]", change: "" },
            { label: "New listings", value: "[Count]", change: "" },
          ],
          footnote: "[Where these numbers come from]",
        },
      },
      paragraphs("[What this means for somebody who wants to buy or sell now]"),
    ),
  ),
  newsletter(
    "new-listings",
    "New listings",
    "Real estate",
    "Two homes that have just come on the market.",
    issue(
      "New on the market",
      "Two homes you may like",
      heading("New this week"),
      paragraphs(
        HI,
        "These homes have just come on the market. Reply if you want to see one first.",
      ),
      listing("New listing"),
      listing("New listing"),
    ),
  ),
  newsletter(
    "just-sold",
    "Just sold",
    "Real estate",
    "A sale nearby, told as a story, with an offer to value the reader's home.",
    issue(
      "Just sold near you",
      "What it says about your own home",
      heading("Sold in your neighbourhood"),
      listing("Just sold"),
      paragraphs(
        "[How long it took, and what made the difference]",
        "Would you like to know what your home would bring today? Reply to this mail, and I'll tell you.",
      ),
    ),
  ),
];
