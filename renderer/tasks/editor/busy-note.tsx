import { apiClient } from "../../api/client.ts";
import { replyOrThrow } from "../../api/reply-or-throw.ts";
import { useLoad } from "../../ui/use-load.ts";

/**
 * Says that an event closes the booking pages, because users also enter notes such as "Mum's birthday" as events. `id` is
 * missing for a new event.
 */
export function BusyNote({ id }: { id?: string }) {
  const load = useLoad(() => closesPages(id), []);
  if (load.state !== "loaded" || !load.value) return null;
  return (
    <p className="col-span-full text-muted text-small">
      Nobody can book online then. A task keeps the time open.
    </p>
  );
}

async function closesPages(id?: string): Promise<boolean> {
  const [{ items }, link] = await Promise.all([
    replyOrThrow(apiClient.meetingTypes.list()),
    id ? apiClient.tasks.googleLink(id) : null,
  ]);
  return items.some(({ is_active }) => is_active) && !link?.is_free;
}
