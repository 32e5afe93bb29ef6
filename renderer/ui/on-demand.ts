/**
 * A component whose file is loaded once it is drawn, or before that, while the window has nothing to do:
 *
 *   const DealDialog = onDemand(async () => (await import("../records/deal-form/dialog.tsx")).DealFormDialog);
 *
 * React's own `lazy` suspends also when the file is there, and what has suspended it shows 300 ms later.
 */
import { type ComponentType, createElement, type FunctionComponent, use } from "react";

export type OnDemand<Props> = FunctionComponent<Props> & { load: () => Promise<unknown> };

const loads: (() => Promise<unknown>)[] = [];

export function onDemand<Props extends object>(
  fetch: () => Promise<ComponentType<Props>>,
): OnDemand<Props> {
  let Loaded: ComponentType<Props> | undefined;
  let loading: Promise<ComponentType<Props>> | undefined;
  const load = () => {
    loading ??= fetch().then((component) => {
      Loaded = component;
      return component;
    });
    return loading;
  };
  loads.push(load);
  const Component = (props: Props) => createElement(Loaded ?? use(load()), props);
  return Object.assign(Component, { load });
}

/** All that there are, one after the other. */
export async function loadWhileIdle(): Promise<void> {
  for (const load of loads) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // Fails again, and is told, once it is drawn.
    await load().catch(() => {});
  }
}
