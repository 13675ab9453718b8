/** In milliseconds. The web view needs a moment to open its bubble. */
const longEnough = 500

/** Redraws a field that is invalid. The web view's bubble, which says why, only appears once the page is drawn again, and
 *  nothing on a page moves by itself. */
export const showWhyInvalid = () =>
  window.addEventListener(
    "invalid",
    ({ target }) => (target as Element).animate({ opacity: [0.99, 1] }, longEnough),
    true,
  )
