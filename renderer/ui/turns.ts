/**
 * What has to arrive in the order in which it was done: each work begins once the one before it has ended, also where that
 * one has failed.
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
