// Loads the pages as pictures. Nobody may sign a page that they can't see, so a failed picture is requested again, with
// longer and longer pauses.

/** Pages whose picture failed, each with a function that loads it now. */
export const failedPages = new Map();

/** Calls `changed` whenever a picture has loaded or failed. */
export function retryOnError(picture, page, changed) {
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
    failedPages.set(page, load);
    changed();
    reloadIfClosed();
  }
  picture.addEventListener("error", failed);
  picture.addEventListener("load", () => {
    failedPages.delete(page);
    changed();
  });
  if (picture.complete && picture.naturalWidth === 0) failed();
}

/** Pictures also fail if the document was closed or the link replaced. Then the page reloads to say so. */
async function reloadIfClosed() {
  try {
    const reply = await fetch(location.pathname);
    const isAnswered = reply.ok || reply.status === 404;
    if (isAnswered && !(await reply.text()).includes("data-signing")) location.reload();
  } catch {
    // Without a connection, the pages are asked for again.
  }
}

export function loadFailedPages() {
  for (const load of failedPages.values()) load();
}

/** Pictures further down load when they are scrolled to, so these don't count. */
export function isLoadingInView(picture) {
  const { top, bottom } = picture.getBoundingClientRect();
  const isThere = picture.complete && picture.naturalWidth > 0;
  return top < innerHeight && bottom > 0 && !isThere;
}

addEventListener("online", loadFailedPages);
