/**
 * For what is changed outside of a form that several people share. It is told from what its user began, and where somebody
 * else was first they hear of it, and the next try is a decision:
 *
 *   const change = useChange(settings);
 *   onChanged(await change({ override }, apiClient.frontdeskSettings.update));
 */
import { useRef } from "react";
import { type Change, changeFrom } from "../../../domain/changes.ts";
import { changedMeanwhile, changedNote } from "./changed-meanwhile.ts";

/** Hands what was changed here to whoever stores it. */
export type Save<Fields extends object> = <Reply>(
  send: (change: Change<Fields>) => Promise<Reply>,
) => Promise<Reply>;

type Values = Record<string, unknown>;
const first = (values: Values) => Object.values(values)[0];

/** `stored` is what its user sees, or saw when they began to type. `told` picks what they hear of what others have. */
export function useChange(stored: object, told: (theirs: Values) => unknown = first) {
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
      throw new Error(changedNote(told(present)));
    }
  };
}
