/**
 * The id of a request. If the request is repeated with the same id after a lost reply, the service does it only once.
 */
export const REQUEST_ID_HEADER = "request-id";

/**
 * In the reply to a HEAD request for "/": the seconds for which the service remembers each reply. Older services don't
 * send it. They remember most replies for ten seconds only.
 */
export const REMEMBERED_SECONDS_HEADER = "replies-remembered";
