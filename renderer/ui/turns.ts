/**
 * Runs works one after the other, in the order in which they were given, also after one has failed:
 *
 *   const inTurn = turns();
 *   await inTurn(() => apiClient.tags.reorder(ids));
 */
export function turns() {
  let last: Promise<unknown> = Promise.resolve();
  return <Reply>(work: () => Promise<Reply>): Promise<Reply> => {
    const turn = last.then(work);
    last = turn.catch(() => {});
    return turn;
  };
}
