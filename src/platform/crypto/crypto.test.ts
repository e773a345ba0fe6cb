import { describe, expect, test } from 'vitest';
import { asyncPrimitives, primitives } from './crypto';
import { asyncPrimitives as webAsyncPrimitives, primitives as webPrimitives } from './crypto.web';

const hex = (text: string) => Uint8Array.from(text.match(/../g) ?? [], (digits) => Number.parseInt(digits, 16));
const text = (characters: string) => new TextEncoder().encode(characters);
const repeated = (byte: number, times: number) => new Uint8Array(times).fill(byte);

describe.each([
  ['this platform', primitives, asyncPrimitives],
  ['the browser', webPrimitives, webAsyncPrimitives],
])(
  'the standard vectors hold on %s',
  (_name, { ed25519, x25519, sha256, sha512, hmacSha256, aesCbc, randomBytes }, { pbkdf2Sha256, aesGcm }) => {
    test.each([
      [
        '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60',
        'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a',
        '',
        'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b',
      ],
      [
        '4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb',
        '3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c',
        '72',
        '92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00',
      ],
      [
        'c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7',
        'fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025',
        'af82',
        '6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a',
      ],
    ])('Ed25519, RFC 8032 section 7.1: %s', (seed, publicKey, message, signature) => {
      const [key, said, signed] = [hex(publicKey), hex(message), hex(signature)];
      expect(ed25519.publicKey(hex(seed))).toEqual(key);
      expect(ed25519.sign(hex(seed), said)).toEqual(signed);
      expect(ed25519.verify(key, said, signed)).toBe(true);
      for (const changed of [0, 31, 32, 63]) {
        const forged = signed.map((byte, at) => (at === changed ? byte ^ 1 : byte));
        expect(ed25519.verify(key, said, forged)).toBe(false);
      }
      expect(ed25519.verify(key, said, signed.slice(1))).toBe(false);
      expect(ed25519.verify(key.slice(1), said, signed)).toBe(false);
    });

    test('X25519, RFC 7748 sections 5.2 and 6.1', () => {
      const u = hex('e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c');
      const scalar = hex('a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4');
      expect(x25519(scalar, u)).toEqual(hex('c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552'));

      const base = Uint8Array.of(9, ...new Uint8Array(31));
      const bob = hex('5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb');
      const alicePublic = hex('8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a');
      expect(x25519(bob, base)).toEqual(hex('de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f'));
      expect(x25519(bob, alicePublic)).toEqual(hex('4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742'));
      expect(() => x25519(bob, new Uint8Array(32))).toThrow();

      let [k, previous] = [base, base];
      for (let round = 0; round < 1000; round++) [k, previous] = [x25519(k, previous), k];
      expect(k).toEqual(hex('684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51'));
    });

    test('SHA-256 and SHA-512 of "abc"', () => {
      expect(sha256(text('abc'))).toEqual(hex('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'));
      expect(sha512(text('abc')).slice(0, 16)).toEqual(hex('ddaf35a193617abacc417349ae204131'));
    });

    test.each([
      [repeated(0x0b, 20), text('Hi There'), 'b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7'],
      [text('Jefe'), text('what do ya want for nothing?'), '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843'],
      [repeated(0xaa, 20), repeated(0xdd, 50), '773ea91e36800e46854db8ebd09181a72959098b3ef8c122d9635514ced565fe'],
      [
        repeated(0xaa, 131),
        text('Test Using Larger Than Block-Size Key - Hash Key First'),
        '60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54',
      ],
    ])('HMAC-SHA256, RFC 4231, also for a second message', (key, message, code) => {
      const mac = hmacSha256(key);
      expect([mac(message), mac(message)]).toEqual([hex(code), hex(code)]);
    });

    test('AES-256-CBC, SP 800-38A, with its padding', () => {
      const key = hex('603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4');
      const iv = hex('000102030405060708090a0b0c0d0e0f');
      const plaintext = hex('6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51');
      const sealed = aesCbc.encrypt(key, iv, plaintext);
      expect(sealed.slice(0, 32)).toEqual(hex('f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d'));
      expect(sealed).toHaveLength(48);
      expect(aesCbc.decrypt(key, iv, sealed)).toEqual(plaintext);
      expect(() => aesCbc.decrypt(key, iv, sealed.slice(0, 32))).toThrow();
    });

    test.each([
      [
        'passwd',
        'salt',
        1,
        '55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783',
      ],
      [
        'Password',
        'NaCl',
        80000,
        '4ddcd8f60b98be21830cee5ef22701f9641a4418d04c0414aeff08876b34ab56a1d425a1225833549adb841b51c9b3176a272bdebba1d078478f62b397f33c8d',
      ],
    ])('PBKDF2-HMAC-SHA256, RFC 7914 section 11: %s', async (password, salt, rounds, key) => {
      expect(await pbkdf2Sha256(text(password), text(salt), rounds, key.length / 2)).toEqual(hex(key));
    });

    const message =
      'd9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b391aafd255';
    const ciphertext =
      '522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662898015ad';
    const key = 'feffe9928665731c6d6a8f9467308308'.repeat(2);
    const zeros = '00'.repeat(32);
    test.each([
      [13, zeros, '00'.repeat(12), '', undefined, '530f8afbc74536b9a963b4f1c4cb738b'],
      [14, zeros, '00'.repeat(12), '00'.repeat(16), undefined, 'cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919'],
      [15, key, 'cafebabefacedbaddecaf888', message, undefined, `${ciphertext}b094dac5d93471bdec1a502270e3cc6c`],
      [
        16,
        key,
        'cafebabefacedbaddecaf888',
        message.slice(0, -8),
        'feedfacedeadbeeffeedfacedeadbeefabaddad2',
        `${ciphertext.slice(0, -8)}76fc6ece0f4e1768cddf8853bb2d551b`,
      ],
    ])('AES-256-GCM, case %i', async (_case, rawKey, iv, plaintext, associated, sealed) => {
      const data = associated === undefined ? undefined : hex(associated);
      expect(await aesGcm.seal(hex(rawKey), hex(iv), hex(plaintext), data)).toEqual(hex(sealed));
      expect(await aesGcm.open(hex(rawKey), hex(iv), hex(sealed), data)).toEqual(hex(plaintext));
      await expect(aesGcm.open(hex(rawKey), hex(iv), hex(sealed), text('other'))).rejects.toThrow();
      await expect(aesGcm.open(hex(rawKey), hex(iv), hex(sealed).slice(1), data)).rejects.toThrow();
    });

    test('a text of several slices is sealed as one', async () => {
      const [rawKey, iv, plaintext] = [randomBytes(32), randomBytes(12), new Uint8Array((1 << 21) + 5).map((_, at) => at)];
      const sealed = await aesGcm.seal(rawKey, iv, plaintext);
      const opened = await Promise.all([aesGcm, webAsyncPrimitives.aesGcm].map(({ open }) => open(rawKey, iv, sealed)));
      expect(opened.map(sha256)).toEqual([sha256(plaintext), sha256(plaintext)]);
    });
  },
);
