import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { useLoad } from "../../ui/use-load.ts";

/** Says that an event closes the booking pages, because users also enter notes such as "Mum's birthday" as events. */
export function BusyNote() {
  const load = useLoad(() => replyOrThrow(apiClient.meetingTypes.list()), []);
  const hasPages = load.state === "loaded" && load.value.items.some(({ is_active }) => is_active);
  if (!hasPages) return null;
  return (
    <p className="col-span-full text-muted text-small">
      Nobody can book online then. A task keeps the time open.
    </p>
  );
}
