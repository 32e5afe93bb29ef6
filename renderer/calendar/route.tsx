/** The calendar as a grid, or as a list where the address asks for it. */
import { lazy, Suspense } from "react";
import { CalendarPage } from "./page.tsx";
import { useTasksView } from "./view-switch.tsx";

const AgendaPage = lazy(async () => ({ default: (await import("./agenda/page.tsx")).AgendaPage }));

export function TasksRoute() {
  const [view] = useTasksView();
  if (view === "calendar") return <CalendarPage />;
  return (
    <Suspense>
      <AgendaPage />
    </Suspense>
  );
}
