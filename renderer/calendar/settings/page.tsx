import { HelpLink } from "../../ui/help.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { CalendarFeedCard } from "./feed-card.tsx";
import { GoogleCalendarCard, MicrosoftCalendarCard } from "./outside-card.tsx";

export const CalendarSettings = () => (
  <>
    <PageHeader title="Calendar" sub="Your meetings and events in the calendar apps you use." />
    <GoogleCalendarCard />
    <MicrosoftCalendarCard />
    <CalendarFeedCard />
    <p className="mt-6 text-second">
      Questions? See the <HelpLink article="google-calendar">help article</HelpLink>.
    </p>
  </>
);
