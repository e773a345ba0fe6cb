import ExpoModulesCore

/// What the app puts into its iCloud folder lies on this iPhone alone until the system has carried it up: later, or never into a full cloud.
public class CloudUploadModule: Module {
  public func definition() -> ModuleDefinition {
    Name("CloudUpload")

    AsyncFunction("stateOf") { (path: String) -> String in
      guard let folder = FileManager.default.url(forUbiquityContainerIdentifier: nil) else { return "waiting" }
      // An address remembers what it was once told about its file; this one is new each time.
      let values = try folder.appendingPathComponent(path).resourceValues(forKeys: [.ubiquitousItemIsUploadedKey, .ubiquitousItemUploadingErrorKey])
      if values.ubiquitousItemIsUploaded == true { return "uploaded" }
      return values.ubiquitousItemUploadingError?.code == NSUbiquitousFileNotUploadedDueToQuotaError ? "full" : "waiting"
    }
  }
}
