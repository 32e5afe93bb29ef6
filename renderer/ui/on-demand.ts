/**
 * A component whose file is loaded when it is first rendered, or earlier while the window is idle:
 *
 *   const DealDialog = onDemand(async () => (await import("../records/deal-form/dialog.tsx")).DealFormDialog);
 *
 * React's `lazy` suspends even if the file is loaded, and then shows the component 300 ms late.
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

/** Shows `Meanwhile` until the file is loaded. */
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

/** Loads these files, and returns whether all are there, for components that should appear together. */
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
  // `ErrorBoundary` shows the error, and a button to try again.
  if (outcome.failure) throw outcome.failure;
  return isLoaded;
}

export async function loadWhileIdle(): Promise<void> {
  for (const file of all) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Rendering the component tries again, and shows the error.
    await file.load().catch(() => {});
  }
}
