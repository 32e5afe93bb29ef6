/**
 * Creates a queue that runs asynchronous functions one after the other, also after a failure:
 *
 *   const inTurn = createQueue();
 *   await inTurn(() => apiClient.tags.reorder(ids));
 */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Reply>(work: () => Promise<Reply>): Promise<Reply> => {
    const turn = last.then(work);
    last = turn.catch(() => {});
    return turn;
  };
}
