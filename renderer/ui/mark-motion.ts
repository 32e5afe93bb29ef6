/** The brand mark's animations. */
import { type RefObject, useEffect, useLayoutEffect, useState } from "react";
import { busyCount, onBusyChange } from "./busy.ts";
import { INTRO_SPIN, spinAt } from "./spin.ts";

const MARK_LOADING_CLASS = "hv-mark-loading";

const AT_REST = { angle: 0, blur: 0, running: false };
let spun = false;

/** Spins once per window, and never for users who asked for less motion. */
export function useIntroSpin(enabled: boolean): typeof AT_REST {
  const [frame, setFrame] = useState(AT_REST);
  useEffect(() => {
    if (!enabled || spun || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    spun = true;
    let start: number | undefined;
    let next = 0;
    // Don't slow down the opening of the window.
    const waiting = requestIdleCallback(() => {
      next = requestAnimationFrame(draw);
    });
    function draw(now: number) {
      start ??= now;
      const share = (now - start) / 1000 / INTRO_SPIN.durationSec;
      if (share >= 1) {
        setFrame(AT_REST);
        return;
      }
      setFrame({ ...spinAt(share), running: true });
      next = requestAnimationFrame(draw);
    }
    return () => {
      cancelIdleCallback(waiting);
      cancelAnimationFrame(next);
      // If this mark goes before its first frame, the next one spins.
      if (start === undefined) spun = false;
      setFrame(AT_REST);
    };
  }, [enabled]);
  return frame;
}

/** True while calls are pending. Ignores short waits, and doesn't flicker. */
export function useBusyIndicator(showDelay = 400, minimumVisible = 600): boolean {
  const [shown, setShown] = useState(false);
  useEffect(() => watchBusy(setShown, showDelay, minimumVisible), [showDelay, minimumVisible]);
  return shown;
}

export function watchBusy(
  show: (on: boolean) => void,
  showDelay: number,
  minimumVisible: number,
): () => void {
  let visibleSince: number | null = null;
  let pendingSwitch: { on: boolean; timer: ReturnType<typeof setTimeout> } | null = null;

  function switchLater(on: boolean, delay: number) {
    if (pendingSwitch?.on === on) return;
    clearTimeout(pendingSwitch?.timer);
    pendingSwitch = null;
    if (on === (visibleSince !== null)) return;
    const apply = () => {
      pendingSwitch = null;
      visibleSince = on ? performance.now() : null;
      show(on);
    };
    pendingSwitch = { on, timer: setTimeout(apply, delay) };
  }
  function update() {
    if (busyCount() > 0) switchLater(true, showDelay);
    else switchLater(false, minimumVisible - (performance.now() - (visibleSince ?? 0)));
  }
  update();
  const stop = onBusyChange(update);
  return () => {
    stop();
    clearTimeout(pendingSwitch?.timer);
  };
}

/** Pulses while `active`, and finishes a pulse that has begun. */
export function useLoadingPulse(active: boolean, target: RefObject<Element | null>): void {
  useLayoutEffect(() => {
    const element = target.current;
    if (!element) return;
    if (active) {
      element.classList.add(MARK_LOADING_CLASS);
      return;
    }
    if (!element.classList.contains(MARK_LOADING_CLASS)) return;
    const end = () => {
      stopWaiting();
      element.classList.remove(MARK_LOADING_CLASS);
    };
    const cycle = Number.parseFloat(getComputedStyle(element).animationDuration) * 1000;
    const fallback = setTimeout(end, 1.5 * (cycle > 0 ? cycle : 2400));
    element.addEventListener("animationiteration", end);
    function stopWaiting() {
      clearTimeout(fallback);
      element?.removeEventListener("animationiteration", end);
    }
    return stopWaiting;
  }, [active, target]);
}
