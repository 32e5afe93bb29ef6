import { useEffect, useState } from "react";

/**
 * Lets Enter choose the first result, also if it is still loading. Call the returned function with true when the user
 * presses Enter, and with false when they type on. `choose` is called once the results are there.
 */
export function useFirstChoice(isWaiting: boolean, choose: () => void) {
  const [isWanted, setWanted] = useState(false);
  useEffect(() => {
    if (!isWanted || isWaiting) return;
    setWanted(false);
    choose();
  }, [isWanted, isWaiting]);
  return setWanted;
}
