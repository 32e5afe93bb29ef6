/** Anybody who has the private link can read the calendar without signing in, until the link is renewed. */
import { useNavigate } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export const NEW_CALENDAR_LINK =
  "Make a new private link for the calendar, too. Calendars that use the old one have to be given the new one.";

export function useCalendarLink() {
  const navigate = useNavigate();
  const feed = useLoad(() => apiClient.calendarFeed.get(), []);
  return {
    hasLink: feed.state === "loaded" && feed.value.url !== null,
    /** Call this after signing out the other devices. Otherwise they could look up the new link. */
    async renew() {
      const action = { label: "Show it", onClick: () => navigate("/settings/googleCalendar") };
      try {
        await apiClient.calendarFeed.create();
        toast.success("The calendar has a new link.", { action });
      } catch {
        toast.error("The calendar still has its old link. Make a new one there.", { action });
      }
    },
  };
}
