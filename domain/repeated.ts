/**
 * The id of a request. If the request is repeated with the same id after a lost reply, the service does it only once.
 */
export const REQUEST_ID_HEADER = "request-id";
