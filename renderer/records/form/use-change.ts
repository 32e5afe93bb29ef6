/**
 * Saves single changes that aren't part of a form, such as a switch. Sends along the former values, so that the service
 * finds conflicts. After a conflict, the user sees the other value, and the next save wins:
 *
 *   const change = useChange(settings);
 *   onChanged(await change({ override }, apiClient.frontdeskSettings.update));
 */
import { useRef } from "react";
import { type Change, changeFrom } from "../../../domain/changes.ts";
import { changedMeanwhile, changedNote } from "./changed-meanwhile.ts";

/** Passes the changed fields and their former values to `send`. */
export type Save<Fields extends object> = <Reply>(
  send: (change: Change<Fields>) => Promise<Reply>,
) => Promise<Reply>;

type Values = Record<string, unknown>;
const first = (values: Values) => Object.values(values)[0];

/** `stored` is what the user sees, or saw when they began to type. `pickShown` picks the value of the others to show. */
export function useChange(stored: object, pickShown: (theirs: Values) => unknown = first) {
  const theirs = useRef({});
  return async function change<Fields extends object, Reply>(
    fields: Fields,
    send: (change: Change<Fields>) => Promise<Reply>,
  ): Promise<Reply> {
    try {
      const reply = await send(changeFrom<Fields>({ ...stored, ...theirs.current }, fields));
      theirs.current = {};
      return reply;
    } catch (failure) {
      const present = changedMeanwhile<Values>(failure);
      if (!present) throw failure;
      theirs.current = { ...theirs.current, ...present };
      throw new Error(changedNote(pickShown(present)));
    }
  };
}
