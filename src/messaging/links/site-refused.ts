/** An address that a stranger could have sent to look around in the network of whoever reads it, or to keep their device busy. */
export class SiteRefused extends Error {
  override readonly name = 'SiteRefused';
  constructor(message = 'This address is not opened for a preview.') {
    super(message);
  }
}
