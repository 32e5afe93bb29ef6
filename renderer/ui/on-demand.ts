/**
 * A component whose file is loaded once it is drawn, or before that, while the window has nothing to do:
 *
 *   const DealDialog = onDemand(async () => (await import("../records/deal-form/dialog.tsx")).DealFormDialog);
 *
 * React's own `lazy` suspends also when the file is there, and what has suspended it shows 300 ms later.
 */
import {
  type ComponentType,
  createElement,
  type FunctionComponent,
  useLayoutEffect,
  useState,
} from "react";

interface Loadable {
  isLoaded: () => boolean;
  load: () => Promise<void>;
}

export type OnDemand<Props> = FunctionComponent<Props> & Loadable;

const all: Loadable[] = [];

/** `Meanwhile` stands there until then; otherwise nothing does. */
export function onDemand<Props extends object>(
  fetch: () => Promise<ComponentType<Props>>,
  Meanwhile?: ComponentType<Props>,
): OnDemand<Props> {
  let Loaded: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const file: Loadable = {
    isLoaded: () => Loaded !== undefined,
    load() {
      loading ??= fetch().then(
        (component) => {
          Loaded = component;
        },
        (failure) => {
          loading = undefined;
          throw failure;
        },
      );
      return loading;
    },
  };
  all.push(file);
  function Component(props: Props) {
    useLoaded([file]);
    const Drawn = Loaded ?? Meanwhile;
    return Drawn ? createElement(Drawn, props) : null;
  }
  return Object.assign(Component, file);
}

/** Whether all of these can be drawn, for what is to appear together. Those that can't yet are loaded. */
export function useLoaded(files: readonly Loadable[]): boolean {
  const isLoaded = files.every((file) => file.isLoaded());
  const [outcome, setOutcome] = useState<{ failure?: unknown }>({});
  useLayoutEffect(() => {
    if (isLoaded) return;
    Promise.all(files.map((file) => file.load())).then(
      () => setOutcome({}),
      (failure) => setOutcome({ failure }),
    );
  }, [isLoaded]);
  // The page says so, and offers to try again.
  if (outcome.failure) throw outcome.failure;
  return isLoaded;
}

/** All that there are, one after the other. */
export async function loadWhileIdle(): Promise<void> {
  for (const file of all) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Fails again, and is told, once it is drawn.
    await file.load().catch(() => {});
  }
}
