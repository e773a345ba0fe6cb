import ExpoModulesCore
import Foundation

/// Received files lie where the Files app shows them. What is sent stays in the app's own folder: some of it only waits there.
public class MediaStorageModule: Module {
  private var media: URL {
    URL.documentsDirectory.appendingPathComponent("Mivra/Media", isDirectory: true)
  }

  private func folder(_ kind: String) -> URL {
    let names = ["image": "Mivra Images", "video": "Mivra Videos", "audio": "Mivra Audio"]
    return media.appendingPathComponent(names[kind] ?? "Mivra Documents", isDirectory: true)
  }

  public func definition() -> ModuleDefinition {
    Name("MediaStorageModule")

    AsyncFunction("getStorageInfo") { () -> [String: String] in
      let sent = URL.libraryDirectory.appendingPathComponent("media/sent", isDirectory: true).path
      return [
        "imagesPath": self.folder("image").path,
        "videosPath": self.folder("video").path,
        "audioPath": self.folder("audio").path,
        "documentsMediaPath": self.folder("document").path,
        "imagesSentPath": "\(sent)/images",
        "videosSentPath": "\(sent)/videos",
        "audioSentPath": "\(sent)/audio",
        "documentsSentPath": "\(sent)/files"
      ]
    }

    AsyncFunction("checkDirectoryExists") { () -> Bool in
      FileManager.default.fileExists(atPath: self.media.path)
    }

    AsyncFunction("saveToiOSMediaFolder") { (address: URL, name: String, kind: String) -> String in
      let folder = self.folder(kind)
      let target = folder.appendingPathComponent(name, isDirectory: false)
      try FileManager.default.createDirectory(at: folder, withIntermediateDirectories: true)
      // Both folders lie on one disk: the file shows whole or not at all, and one of that name stays until this one takes its place.
      guard rename(address.path, target.path) == 0 else { throw POSIXError(POSIXErrorCode(rawValue: errno) ?? .EIO) }
      return target.path
    }

    // By a bookmark the app finds a file again that its person has moved.
    AsyncFunction("createBookmark") { (path: String) -> String in
      try URL(fileURLWithPath: path).bookmarkData().base64EncodedString()
    }

    AsyncFunction("resolveBookmark") { (bookmark: String) -> [String: Any] in
      var isStale = false
      guard let data = Data(base64Encoded: bookmark), let file = try? URL(resolvingBookmarkData: data, bookmarkDataIsStale: &isStale) else {
        return ["exists": false, "path": ""]
      }
      return ["exists": FileManager.default.fileExists(atPath: file.path), "path": file.path]
    }
  }
}
