// The document's pages as pictures. Nobody signs what they can't see, so one that doesn't come is asked for again until it
// does, ever more slowly.

/** Pages that didn't come, each with what asks for it at once. */
export const broken = new Map();

/** `changed` is called whenever one has come, or hasn't. */
export function watch(picture, page, changed) {
  let wait = 1000;
  let timer;
  function load() {
    clearTimeout(timer);
    picture.loading = "eager";
    picture.setAttribute("src", picture.getAttribute("src"));
  }
  function failed() {
    wait = Math.min(wait * 2, 60_000);
    timer = setTimeout(load, wait);
    broken.set(page, load);
    changed();
    showIfClosed();
  }
  picture.addEventListener("error", failed);
  picture.addEventListener("load", () => {
    broken.delete(page);
    changed();
  });
  if (picture.complete && picture.naturalWidth === 0) failed();
}

/** The shop may have closed the document meanwhile, or taken the link back: then its page says so. */
async function showIfClosed() {
  try {
    const reply = await fetch(location.pathname);
    const isAnswered = reply.ok || reply.status === 404;
    if (isAnswered && !(await reply.text()).includes("data-signing")) location.reload();
  } catch {
    // Without a connection, the pages are asked for again.
  }
}

export function loadBroken() {
  for (const load of broken.values()) load();
}

/** Those further down come when somebody comes to them, and hold nobody up. */
export function isOnItsWay(picture) {
  const { top, bottom } = picture.getBoundingClientRect();
  const isThere = picture.complete && picture.naturalWidth > 0;
  return top < innerHeight && bottom > 0 && !isThere;
}

addEventListener("online", loadBroken);
