import { ACCENTS, RADIUS_PRESETS, type Radius, type Theme } from "../theme/accents.ts";
import { ConfirmDialogHost } from "../ui/confirm-dialog.tsx";
import { ToastArea } from "../ui/toast.tsx";
import { Controls } from "./controls.tsx";
import { Overlays } from "./overlays.tsx";
import { Pages } from "./pages.tsx";
import { Papers } from "./papers.tsx";

export interface Look {
  theme: Theme;
  accent: string;
  radius: Radius;
}

export function Gallery({ look }: { look: Look }) {
  return (
    <main className="mx-auto my-6 flex max-w-300 flex-col gap-8 rounded-lg border border-edge bg-sheet p-6">
      <header className="flex flex-wrap items-center gap-x-6 gap-y-2">
        <h1 className="flex-1 text-title">The UI kit</h1>
        <Choices name="theme" values={["light", "dark"]} look={look} />
        <Choices name="radius" values={Object.keys(RADIUS_PRESETS)} look={look} />
        <Choices name="accent" values={ACCENTS.map(({ id }) => id)} look={look} />
      </header>
      <Controls />
      <Overlays />
      <Pages />
      <Papers />
      <ConfirmDialogHost />
      <ToastArea />
    </main>
  );
}

function Choices(props: { name: keyof Look; values: string[]; look: Look }) {
  return (
    <nav aria-label={props.name} className="flex flex-wrap gap-2 text-small">
      {props.values.map((value) => (
        <a
          key={value}
          href={`?${new URLSearchParams({ ...props.look, [props.name]: value })}`}
          className={props.look[props.name] === value ? "font-semibold" : "text-second"}
        >
          {value}
        </a>
      ))}
    </nav>
  );
}
