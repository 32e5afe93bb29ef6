/**
 * An option of Node's `fetch` that browsers lack. Tests that run the service beside a page are checked with the types
 * of both.
 */
interface RequestInit {
  duplex?: "half";
}
